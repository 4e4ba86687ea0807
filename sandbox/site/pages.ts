import { subjectList } from "../subjects/subjects.ts";

/** All web pages of the game. The first one that matches an address is shown. */
export const pages = subjectList.flatMap((subject) => subject.pages ?? []);

/** The scripts of all web pages. Each is in a block of its own, so that names can't collide. */
export const combinedSiteWideScripts = subjectList
  .flatMap(({ siteWideScript }) => (siteWideScript ? `{\n${siteWideScript}\n}` : []))
  .join("\n");

/** All routes for requests of the pages' scripts. They take precedence over a page with the same address. */
export const ajaxRoutes = subjectList.flatMap((subject) => subject.ajaxRoutes ?? []);
