import { subjects } from "../subjects/subjects.ts";

/** Every page of the website. The first that fits an address is shown. */
export const pages = subjects.flatMap((subject) => subject.pages ?? []);

/** What they do by themselves. */
export const pageScripts = subjects.flatMap((subject) => subject.script ?? []).join("\n");

/** What their scripts ask for. It comes before a page of the same address. */
export const answers = subjects.flatMap((subject) => subject.answers ?? []);
