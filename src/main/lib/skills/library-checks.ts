// Checks for skills before a person or an agent saves them in the library.
import { listLibrarySkillMetas } from "./library-choice.ts";
import { isSkillLibraryMigrated } from "./library-state.ts";

export function assertSkillLibraryReady(): void {
  if (!isSkillLibraryMigrated()) throw new Error("技能库还未准备好，请重启Velmora后再试");
}

/** `ownSlug` is the skill that is being changed, which may keep its name. */
export function assertSkillNameFree(name: string, ownSlug?: string): void {
  if (listLibrarySkillMetas().some((skill) => skill.name === name && skill.slug !== ownSlug)) {
    throw new Error("技能库里已有同名技能，请换一个名称");
  }
}
