import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { FileResponse, type Paths, StatusRefusal } from '../handlers';

const here = join(import.meta.dirname, 'static');
const fonts = join(import.meta.dirname, '../../../libs/common/src/look/fonts');
export const folder = '/bweb/21/qSitesDev';

/** What all pages of all clubs put in at their end. */
export const latestScripts = `<script src="${folder}/site.js" defer></script>`;

const preview = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>Preview</title>
<link rel="stylesheet" href="${folder}/main.css">
<body><div id="overlay" class="preview-overlay" role="status" aria-label="Loading"></div></body>
<script type="module" src="${folder}/preview.js"></script>
</html>`;

/** Where the posts of an account come from. */
const twitter = ['https://platform.twitter.com', 'https://syndication.twitter.com'];

/** What a page of the site may load. `counting` is the script that counts its visitors, where the club wants that. */
export function sitePolicy(counting = ''): string {
  const hash = createHash('sha256').update(counting).digest('base64');
  const analytics = counting && ` 'sha256-${hash}' https://www.googletagmanager.com`;
  return [
    "default-src 'self'",
    `script-src 'self'${analytics} https://www.google.com https://www.gstatic.com ${twitter.join(' ')}`,
    "style-src 'self' 'unsafe-inline'",
    'img-src * data:',
    `connect-src 'self'${counting && ' https://*.google-analytics.com'}`,
    "frame-src 'self' https://www.youtube-nocookie.com https://player.vimeo.com https://www.google.com " +
      twitter.join(' '),
    "base-uri 'none'",
    "form-action 'self'",
    "frame-ancestors 'self'",
  ].join('; ');
}

const types: Record<string, string> = {
  css: 'text/css',
  js: 'text/javascript',
  woff2: 'font/woff2',
};

/** The files that the published pages share, whatever the club. */
export const staticPaths: Paths = {
  /** In a frame of the app; it gets the page from there. */
  [`GET ${folder}/preview` as const]: () =>
    new FileResponse('text/html', preview, { 'content-security-policy': sitePolicy() }),
  [`GET ${folder}/` as const]: ({ rest }) => {
    const [, folderName, name = '', ending = ''] = /^(fonts\/)?([\w-]+)\.(css|js|woff2)$/.exec(rest) ?? [];
    try {
      const content = readFileSync(join(folderName ? fonts : here, `${name}.${ending}`));
      const keeps = ending === 'woff2' ? 'max-age=31536000, immutable' : 'max-age=60';
      return new FileResponse(types[ending] ?? '', content, { 'cache-control': keeps });
    } catch {
      throw new StatusRefusal(404, 'There is no such file');
    }
  },
  /** Public keys, by the list that a club's site belongs to. */
  'GET /brivel/data/recpatchKeys.json': () => ({ default: '' }),
};
