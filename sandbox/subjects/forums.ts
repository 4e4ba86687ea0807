/*
 * Draws the boards, the form for a new thread and a sample thread into one page. The site-wide
 * script then sets the class "open" on the form or the thread, depending on the part of the
 * address after "#". Browsers don't send that part to the server, so the choice has to happen in
 * the page.
 */
import { html } from "../site/html.ts";
import type { Subject } from "../subject.ts";

const boards = [
  [19, "Bugs & Issues"],
  [67, "Tools & Userscripts"],
] as const;

/** The game's forums. "#/p=newthread&f=19" opens the form for a new thread, "#/p=threads&f=67&t=1" a thread. */
export const forumsSubject: Subject = {
  pages: [
    {
      path: "forums.php",
      title: "Forums",
      draw: () => html`<ul>${boards.map(
        ([id, name]) =>
          html`<li><b>${name}</b> <a class="button" href="forums.php#/p=newthread&amp;f=${id}&amp;b=0&amp;a=0">New thread</a></li>`,
      )}</ul>
      <form method="post" class="new-thread"><p><label>Title <input name="title"></label></p>
        <p><label>Text <textarea name="text" rows="6"></textarea></label></p><p><button>Post</button></p></form>
      <article class="thread"><h5>Zendra Kuvo</h5><p>Questions, ideas and faults of the app go here.</p></article>`,
      // Nothing is stored: the reply only quotes the title, and an empty title becomes "nothing".
      handleForm: (_, sentForm) => `Your thread "${sentForm.get("title") || "nothing"}" is there.`,
    },
  ],
  cityMapEntries: [["Getting bored", "forums.php", "Forums"]],
  siteWideScript: `
function showForum() {
  document.querySelector(".new-thread")?.classList.toggle("open", location.hash.includes("p=newthread"));
  document.querySelector(".thread")?.classList.toggle("open", location.hash.includes("p=threads"));
}
addEventListener("hashchange", showForum);
showForum();`,
};
