import { subjects } from "../subjects/subjects.ts";

/** Every page of the website. The first that fits an address is shown. */
export const pages = subjects.flatMap((subject) => subject.pages ?? []);

/** What they do by themselves, each with names of its own. */
export const pageScripts = subjects.flatMap(({ script }) => (script ? `{\n${script}\n}` : [])).join("\n");

/** What their scripts ask for. It comes before a page of the same address. */
export const answers = subjects.flatMap((subject) => subject.answers ?? []);
