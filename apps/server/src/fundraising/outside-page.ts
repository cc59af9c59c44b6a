import { File } from '../handlers';

const escaped = (text: string) => text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`);

/** A page of somebody else, for whom the local server stands in. */
export function outsidePage(title: string, about: string, items: string[]): File {
  return new File(
    'text/html',
    `<!doctype html>
<html lang="en">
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
    <main><ol>${items.map((item) => `<li class="card">${item}</li>`).join('')}</ol></main>
  </body>
</html>`,
  );
}
