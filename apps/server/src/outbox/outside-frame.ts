export const escapeHtml = (text: string): string =>
  text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`);

/**
 * Creates a page that stands in for a page of an external service, such as a bank. The description and the content may
 * contain HTML. The title may not.
 */
export const createExternalServicePage = (
  title: string,
  description: string,
  main: string,
  language = 'en',
): string =>
  `<!doctype html>
<html lang="${language}">
  <head>
    <meta charset="utf-8" />
    <meta name="viewport" content="width=device-width" />
    <title>${escapeHtml(title)}</title>
    <link rel="icon" href="data:," />
    <link rel="stylesheet" href="/outbox/look/tokens.css" />
    <link rel="stylesheet" href="/outbox/look/parts.css" />
    <link rel="stylesheet" href="/outbox/page.css" />
  </head>
  <body>
    <header>
      <h1>${escapeHtml(title)}</h1>
      <p>${description}</p>
    </header>
    <main>${main}</main>
  </body>
</html>`;
