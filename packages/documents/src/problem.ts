/** Something about a file that its reader can't get past. The text tells a person or an agent what to do. */
export class Problem extends Error {}
