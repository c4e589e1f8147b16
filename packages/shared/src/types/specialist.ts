// Specialists (personas).

/** Which library skills a specialist may use. */
export type SkillSelection = "all" | string[];

/** The copy of a specialist kept in a session's record; later changes of the specialist don't reach it. */
export interface SpecialistSnapshot {
  id: string;
  name: string;
  avatar: string;
  instructions: string;
  skills: SkillSelection;
  connections?: string[];
  /** When the specialist had last been changed as the copy was taken. */
  personaUpdatedAt: number;
}
