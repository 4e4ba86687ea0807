import { subjects } from "../subjects/subjects.ts";

/** Every page of the website. The first that fits an address is shown. */
export const pages = subjects.flatMap((subject) => subject.pages ?? []);
