export const escaped = (text: string): string =>
  text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`);

/** A page of somebody else, for whom the local server stands in. All but the title is markup. */
export const outsideFrame = (title: string, about: string, main: string, language = 'en'): string =>
  `<!doctype html>
<html lang="${language}">
  <head>
    <meta charset="utf-8" />
    <meta name="viewport" content="width=device-width" />
    <title>${escaped(title)}</title>
    <link rel="icon" href="data:," />
    <link rel="stylesheet" href="/outbox/look/tokens.css" />
    <link rel="stylesheet" href="/outbox/look/parts.css" />
    <link rel="stylesheet" href="/outbox/page.css" />
  </head>
  <body>
    <header>
      <h1>${escaped(title)}</h1>
      <p>${about}</p>
    </header>
    <main>${main}</main>
  </body>
</html>`;
