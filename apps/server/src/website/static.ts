import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { FileResponse, type Paths, StatusRefusal } from '../handlers';

const here = join(import.meta.dirname, 'static');
const fonts = join(import.meta.dirname, '../../../libs/common/src/look/fonts');
export const folder = '/bweb/21/qSitesDev';

/** The script that all pages of all clubs include at their end. It always has the latest version. */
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

/** The addresses from which a club’s posts on Twitter are loaded. */
const twitter = ['https://platform.twitter.com', 'https://syndication.twitter.com'];

/** The content policy of the websites’ pages. `counting` is the script for Google Analytics, if the club uses it. */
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

/** The files that all published pages share. */
export const staticPaths: Paths = {
  /** The page that the app shows in a frame as a preview. The app sends the content to it. */
  [`GET ${folder}/preview` as const]: () =>
    new FileResponse('text/html', preview, { 'content-security-policy': sitePolicy() }),
  [`GET ${folder}/` as const]: ({ subpath }) => {
    const [, folderName, name = '', ending = ''] = /^(fonts\/)?([\w-]+)\.(css|js|woff2)$/.exec(subpath) ?? [];
    try {
      const content = readFileSync(join(folderName ? fonts : here, `${name}.${ending}`));
      const keeps = ending === 'woff2' ? 'max-age=31536000, immutable' : 'max-age=60';
      return new FileResponse(types[ending] ?? '', content, { 'cache-control': keeps });
    } catch {
      throw new StatusRefusal(404, 'We can’t find this file');
    }
  },
  /** Stands in for the list of public reCAPTCHA keys. */
  'GET /brivel/data/recpatchKeys.json': () => ({ default: '' }),
};
