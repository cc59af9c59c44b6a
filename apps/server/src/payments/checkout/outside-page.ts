/** A page of an outside service that the local server plays: a few words, and buttons that answer by their names. */
export function outsidePage(
  title: string,
  text: string,
  answers: Record<string, string> = {},
  language = 'en',
): string {
  const buttons = Object.entries(answers).map(
    ([name, label]) =>
      `<li><button class="button" name="answer" value="${escaped(name)}">${escaped(label)}</button></li>`,
  );
  return `<!doctype html>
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
      <p>${escaped(text)}</p>
    </header>
    <main><form method="post"><ol>${buttons.join('')}</ol></form></main>
  </body>
</html>`;
}

function escaped(text: string): string {
  return text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`);
}
