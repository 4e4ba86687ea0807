/*
 * Answers the requests of the game's website from the state of a world. handleSiteRequest tries
 * static files, pictures and requests that need no login, and then requires a session before it
 * looks for an AJAX route or a page. Sessions are entries in world.state.sessions that map a
 * random token to a player id, and the browser sends the token back in a cookie. Handlers change
 * the world in memory, so a branch that changes it calls world.save before it returns.
 */
import { createHash, randomBytes } from "node:crypto";
import { type JsonWritable, writeJson } from "../../src/utils/exact_json.ts";
import { createLetterTileSvg, createPaintingPng } from "../images.ts";
import type { Player } from "../state.ts";
import {
  createIdTokenResponse,
  findPlayerByEmail,
  getPlayerByLoginLink,
  handleAppSignIn,
  unlockLoginIfCaptchaCorrect,
  websitePassword,
} from "../subjects/website_login.ts";
import { formatDollars } from "../texts.ts";
import type { World } from "../world.ts";
import { Html, html } from "./html.ts";
import { drawDelayedContent, drawHeading, type PageDefinition, type PageRequest } from "./page.ts";
import { ajaxRoutes, combinedSiteWideScripts, pages } from "./pages.ts";
import { commonPageScript, styleSheet, themeScript } from "./static.ts";

export interface SiteRequest {
  /** The game's domain, for which its session cookies are valid: "zendra.localhost". */
  domain: string;
  method: string;
  /** The path without the leading "/". */
  path: string;
  query: URLSearchParams;
  /**
   * The raw Cookie header, from which getSessionToken takes the session's token.
   */
  cookieHeader: string;
  /** ETag of the file that the browser has in its cache. */
  cachedFileEtag: string | undefined;
  form: URLSearchParams;
  /** The request's body as text: the form before parsing, or JSON. */
  bodyText: string;
}

export interface SiteResponse {
  status: number;
  /**
   * One value per name, so a response can set just one cookie.
   */
  headers: Record<string, string>;
  body: string | Buffer;
}

/**
 * Inline scripts and inline styles are blocked by this policy. Scripts of pages therefore belong
 * in site.js or theme.js, and styles in style.css.
 */
const contentSecurityPolicy =
  "default-src 'none'; script-src 'self'; style-src 'self'; img-src 'self' data:; connect-src 'self'; form-action 'self'; frame-ancestors 'self'; base-uri 'none'";

/**
 * The given headers are spread last, so a caller can replace a default. Because of no-store, the
 * browser doesn't keep a page that shows an earlier state of the player.
 */
const createHtmlResponse = (content: Html, status = 200, headers: Record<string, string> = {}): SiteResponse => ({
  status,
  headers: {
    "content-type": "text/html; charset=utf-8",
    "content-security-policy": contentSecurityPolicy,
    "cache-control": "no-store",
    ...headers,
  },
  body: content.text,
});

/** Draws a chat box with three fixed messages, because the real website has one on every page. */
const drawChatBox = ({ name }: Player) => html`<aside id="chatRoot">
<h5 class="chat-list-button__global"><a href="chat.php">Chat</a></h5>
<div class="chat-box-body__global">${[
  "Rusty Magpie: Selling two teapots, barely used.",
  `Velvet Heron: ${name}, are you coming to the race?`,
  `${name}: In a minute.`,
].map((line) => html`<p class="chat-box-message__box__global">${line}</p>`)}</div>
</aside>`;

/**
 * theme.js has no defer, so it runs before the browser parses the rest of the body, whereas
 * site.js waits for the whole document. Without a player, the navigation, the money and the chat
 * box are left out.
 */
const drawPageLayout = (title: string, content: Html, player?: Player) => html`<!DOCTYPE html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${title} | Zendra</title>
<link rel="icon" href="mark.svg">
<link rel="stylesheet" href="style.css">
<script src="site.js" defer></script>
</head>
<body>
<script src="theme.js"></script>
<header id="topHeaderBanner"><div class="header-wrapper-top"><a class="mark" href="index.php">ZENDRA</a></div>
${
  player &&
  html`<nav><a href="index.php">Home</a><a href="item.php">Items</a><a href="city.php">City</a><a href="gym.php">Gym</a>
<a href="crimes.php">Crimes</a><a href="events.php">Events</a><a href="messages.php">Messages</a></nav>
<span id="user-money" data-money="${player.money.wallet}">${formatDollars(player.money.wallet)}</span>
<form method="post" action="logout.php"><button title="${player.name}">Log out</button></form>`
}
</header>
<main class="content-wrapper">${drawHeading(title)}
${content}
</main>
${player && drawDelayedContent(drawChatBox(player))}
</body>
</html>
`;

/**
 * Keeps the order of state.players. drawLoginForm reads the first result without a check, so a
 * world needs at least one player with a key.
 */
const getPlayablePlayers = ({ state }: World) => state.players.filter(({ key }) => key);

/** Draws the login form. Its e-mail is already filled in, by default with that of the first player. */
const drawLoginForm = (world: World, { note = "", email = getPlayablePlayers(world)[0]!.login.email } = {}) =>
  drawDelayedContent(html`
${note && html`<p class="note" role="alert">${note}</p>`}
<form class="logInWrap_l1" method="post" action="login.php">
<p><label>Email <input name="email" type="email" autocomplete="username" value="${email}"></label></p>
<p><label>Password <input name="password" type="password" autocomplete="current-password"></label></p>
<p><button>Log in</button></p>
</form>
<p>This is the local game on your own computer. The password is "${websitePassword}".</p>
<p>Choose a player:</p>
<ul>${getPlayablePlayers(world).map(({ name, login }) => html`<li>${name} <a href="login.php?email=${encodeURIComponent(login.email)}">${login.email}</a></li>`)}</ul>`);

/**
 * The form has no action, so the browser posts it to the current address. That keeps the email
 * parameter in the query, where handlePublicRequest reads it.
 */
const drawCaptchaForm = (note = "") => html`
${note && html`<p class="note" role="alert">${note}</p>`}
<form method="post">
<p><label>How much is three and four? <input name="answer" inputmode="numeric" autocomplete="off"></label></p>
<p><button>I am human</button></p>
</form>`;

/**
 * The name must start the header or follow a semicolon: "a=1; PHPSESSID=x-9" gives "x-9", but
 * "MYPHPSESSID=x-9" doesn't match.
 */
const getSessionToken = (cookie: string) => /(?:^|;\s*)PHPSESSID=([\w-]+)/.exec(cookie)?.[1] ?? "";

export function getSignedInPlayer(world: World, cookie: string): Player | undefined {
  const { sessions } = world.state;
  const token = getSessionToken(cookie);
  // The token comes from the browser and could be a word such as "constructor", which a plain
  // lookup would find on the prototype. The check for an own property prevents that.
  return Object.hasOwn(sessions, token) ? world.getPlayer(sessions[token]!) : undefined;
}

/** Responds to a wrong login. The note's text is that of the real game, by which apps recognise the error. */
const createLoginErrorResponse = (world: World, email?: string) =>
  createHtmlResponse(
    drawPageLayout("Login", drawLoginForm(world, { note: "Email address or password incorrect", email })),
    403,
  );

function handleLoginForm(world: World, { domain, form }: SiteRequest): SiteResponse {
  const email = form.get("email") ?? "";
  const player = findPlayerByEmail(world, email);
  // An unknown e-mail and a wrong password get the same answer, and the form keeps the e-mail that
  // was entered. All players share one password.
  if (!player || form.get("password") !== websitePassword) return createLoginErrorResponse(world, email);
  return startSessionAndRedirect(world, player, domain, "index.php");
}

/**
 * Login and logout both use this, because a browser removes a cookie only if Domain and Path are
 * the same as when it was set.
 */
const createSessionCookie = (token: string, domain: string, attributes = "") =>
  `PHPSESSID=${token}; Domain=${domain}; Path=/; HttpOnly; SameSite=Lax${attributes}`;

function startSessionAndRedirect(world: World, player: Player, domain: string, location: string): SiteResponse {
  // 24 bytes become 32 characters of letters, digits, "-" and "_", which are exactly those that
  // the pattern in getSessionToken accepts. Another encoding could produce tokens that are cut off
  // when read.
  const token = randomBytes(24).toString("base64url");
  world.state.sessions[token] = player.id;
  player.lastActionAt = world.nowSeconds();
  world.save();
  const headers = { location, "set-cookie": createSessionCookie(token, domain) };
  // Status 303 makes the browser open the new location with GET, so reloading the page doesn't
  // send the login form again.
  return createHtmlResponse(html`Welcome`, 303, headers);
}

/** Returns the address to open after a login. Addresses of other sites are reduced to their path on this site. */
function getPathAfterLogin(requestedUrl: string | null): string {
  // canParse gets no base address, so a relative address such as "item.php" also leads to
  // index.php.
  if (!requestedUrl || !URL.canParse(requestedUrl)) return "index.php";
  const { pathname, search, hash } = new URL(requestedUrl);
  // A path "/item.php" with the query "?a=1" becomes "item.php?a=1". Removing all leading slashes
  // matters, because a location that starts with two would name another host.
  return `${pathname.replace(/^\/+/, "") || "index.php"}${search}${hash}`;
}

const createJsonResponse = (value: JsonWritable): SiteResponse => ({
  status: 200,
  headers: { "content-type": "application/json", "cache-control": "no-store" },
  body: writeJson(value),
});

/** Handles requests that need no login, such as the login itself. Returns undefined for all others. */
async function handlePublicRequest(world: World, request: SiteRequest): Promise<SiteResponse | undefined> {
  const { domain, method, path, query, form, bodyText } = request;
  const isFormSent = method === "POST";
  if (isFormSent && path === "login.php") return handleLoginForm(world, request);
  if (isFormSent && path === "page.php" && query.get("sid") === "ZendraMobileApp")
    return createJsonResponse(await handleAppSignIn(world, bodyText));
  if (isFormSent && path === "googleSignIn.php") return createJsonResponse(createIdTokenResponse(world, bodyText));
  // This address signs in by its query alone, so the method isn't checked. A failed attempt passes
  // on no e-mail, and the login form then shows that of the first player.
  if (path === "citywatch-auth.php") {
    const player = getPlayerByLoginLink(world, query);
    if (player) return startSessionAndRedirect(world, player, domain, getPathAfterLogin(query.get("redirectUrl")));
    return createLoginErrorResponse(world);
  }
  // Returning undefined lets handleSiteRequest go on to the parts that need a session. Code below
  // this line deals with the captcha alone.
  if (path !== "mobileCaptcha.php") return undefined;
  if (!isFormSent) return createHtmlResponse(drawPageLayout("Captcha", drawCaptchaForm()));
  if (unlockLoginIfCaptchaCorrect(world, query.get("email") ?? "", form.get("answer") ?? ""))
    return createJsonResponse({ success: true });
  return createHtmlResponse(drawPageLayout("Captcha", drawCaptchaForm("That isn't right.")));
}

/**
 * Put together once, when the module loads. The common script comes before the scripts of the
 * pages, so those can use what it defines. Keys are full paths without the leading slash.
 */
const staticFiles: Record<string, [type: string, body: string]> = {
  "style.css": ["text/css", styleSheet],
  "theme.js": ["text/javascript", themeScript],
  "site.js": ["text/javascript", `${commonPageScript}\n${combinedSiteWideScripts}`],
  "mark.svg": ["image/svg+xml", createLetterTileSvg("Zendra", "Z")],
  "images/v2/main/ajax-loader.gif": ["image/svg+xml", createLetterTileSvg("Loading", "…")],
  "files/newspaper.txt": [
    "text/plain; charset=utf-8",
    "THE HARBOUR GAZETTE\n\nNothing happened today. More tomorrow.\n",
  ],
};

/**
 * Returns a file that may change with an update of the local game. The browser asks each time whether it has changed,
 * so that new pages never run with old scripts.
 */
function getStaticFileResponse(path: string, cachedFileEtag: string | undefined): SiteResponse {
  // The path must be a key of staticFiles, which handleSiteRequest checks before the call.
  const [type, body] = staticFiles[path]!;
  // The tag depends on the content alone, so it stays the same after a restart unless the file has
  // changed. The quotes are part of an ETag and must be there for the comparison below.
  const etag = `"${createHash("sha256").update(body).digest("base64url")}"`;
  const cacheHeaders = { "cache-control": "no-cache", etag };
  if (cachedFileEtag === etag) return { status: 304, headers: cacheHeaders, body: "" };
  const headers: Record<string, string> = { "content-type": type, ...cacheHeaders };
  // Makes the browser download the file instead of showing it.
  if (path.startsWith("files/")) headers["content-disposition"] = "attachment";
  return { status: 200, headers, body };
}

/**
 * Returns undefined if the path is no picture, or if no item or player has the id. The request
 * then continues like one for a page.
 */
function getImageResponse(world: World, path: string): SiteResponse | undefined {
  const createCachedResponse = (type: string, body: string | Buffer, extraHeaders = {}) => ({
    status: 200,
    headers: { "content-type": type, "cache-control": "max-age=3600", ...extraHeaders },
    body,
  });
  if (path === "files/poster.png")
    return createCachedResponse("image/png", createPaintingPng(7), { "content-disposition": "attachment" });
  // "images/items/12/large.png" gives kind "items" and id "12". Size and extension don't affect
  // the picture; the content type tells the browser the real format, so a name ending in ".png"
  // can deliver an SVG.
  const [, kind = "", id = ""] =
    /^images\/(items|city_items|players|museum)\/(\d{1,9})(?:\/large)?\.(?:svg|png)$/.exec(path) ?? [];
  if (kind === "museum") return createCachedResponse("image/png", createPaintingPng(Number(id)));
  // The ending "items" covers both "items" and "city_items", which take their names from the same
  // items.
  const pictureLabel = kind.endsWith("items")
    ? world.getItem(Number(id))?.name
    : kind && world.getPlayer(Number(id))?.name;
  return pictureLabel
    ? createCachedResponse("image/svg+xml", createLetterTileSvg(pictureLabel, pictureLabel[0]!))
    : undefined;
}

/**
 * The order of the steps matters: files, pictures and public requests come before the session
 * check, because the login page itself needs them while nobody is signed in.
 */
export async function handleSiteRequest(world: World, request: SiteRequest): Promise<SiteResponse> {
  const { domain, method, path, query, cookieHeader, form } = request;
  if (Object.hasOwn(staticFiles, path)) return getStaticFileResponse(path, request.cachedFileEtag);
  const imageResponse = getImageResponse(world, path);
  if (imageResponse) return imageResponse;
  const publicResponse = await handlePublicRequest(world, request);
  if (publicResponse) {
    // Sign-in and captcha handlers receive the world and may have changed it, so it is saved
    // before the reply goes out.
    world.save();
    return publicResponse;
  }
  if (method === "POST" && path === "logout.php") {
    // Deleting a token that doesn't exist does nothing, so logging out twice ends in the same
    // redirect.
    delete world.state.sessions[getSessionToken(cookieHeader)];
    world.save();
    return createHtmlResponse(html`Goodbye`, 303, {
      location: "login.php",
      "set-cookie": createSessionCookie("", domain, "; Max-Age=0"),
    });
  }

  const player = getSignedInPlayer(world, cookieHeader);
  // This has to come before the redirect below, which would otherwise send login.php to itself
  // without end. A missing email parameter becomes undefined rather than null, so that the default
  // of drawLoginForm applies.
  if (!player && path === "login.php")
    return createHtmlResponse(
      drawPageLayout("Login", drawLoginForm(world, { email: query.get("email") ?? undefined })),
    );
  if (!player) return createHtmlResponse(html`Please log in`, 302, { location: "login.php" });
  if (path === "login.php") return createHtmlResponse(html`Welcome`, 303, { location: "index.php" });
  // Without patterns, the path alone decides. With { step: /^list$/ }, "?step=list&start=10"
  // matches, since further parameters are ignored. A missing parameter is tested as an empty text.
  // Patterns must not have the g flag, with which test remembers its position between requests.
  const matchesRequest = (one: Pick<PageDefinition, "path" | "queryPatterns">) =>
    one.path === path &&
    Object.entries(one.queryPatterns ?? {}).every(([name, value]) => value.test(query.get(name) ?? ""));
  // Pages request this by themselves, so it doesn't count as an action of the player.
  if (path === "header.php")
    return createJsonResponse({ money: player.money.wallet, moneyText: formatDollars(player.money.wallet) });
  player.lastActionAt = world.nowSeconds();
  const pageRequest: PageRequest = { world, player, query };
  // The first match wins, so a route with narrower patterns must come before a broader one for the
  // same path.
  const ajaxRoute = ajaxRoutes.find(matchesRequest);
  if (ajaxRoute) {
    const scriptReply = ajaxRoute.respondWithHtmlOrJson(pageRequest, form);
    world.save();
    // An Html reply is sent as a bare fragment, without the page layout, for the script to insert.
    // Any other reply becomes JSON.
    if (scriptReply instanceof Html) return createHtmlResponse(scriptReply);
    return createJsonResponse(scriptReply);
  }
  const page = pages.find(matchesRequest);
  if (!page)
    return createHtmlResponse(
      drawPageLayout(
        "Not found",
        html`<p>The local game doesn't have this page. <a href="index.php">Home</a></p>`,
        player,
      ),
      404,
    );

  // The form is handled before the title and the content are drawn, so both can show its effects.
  // A page without handleForm ignores the form and is drawn without a note.
  const resultNote = method === "POST" ? page.handleForm?.(pageRequest, form) : undefined;
  const title = typeof page.title === "string" ? page.title : page.title(pageRequest);
  const content = page.draw(pageRequest);
  // Saving after the drawing also keeps the new time of the last action and anything that title or
  // draw changed.
  world.save();
  return createHtmlResponse(
    drawPageLayout(
      title,
      html`${resultNote && html`<p class="note" role="status">${resultNote}</p>`}${content}`,
      player,
    ),
  );
}
