import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { FileResponse, type Paths, StatusRefusal } from '../handlers';

const STATIC_FOLDER = join(import.meta.dirname, 'static');
const FONTS_FOLDER = join(import.meta.dirname, '../../../libs/common/src/look/fonts');
export const ASSETS_PATH = '/bweb/21/qSitesDev';

/** The script that all pages of all clubs include at their end. It always has the latest version. */
export const sharedScriptTag = `<script src="${ASSETS_PATH}/site.js" defer></script>`;

const previewHtml = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>Preview</title>
<link rel="stylesheet" href="${ASSETS_PATH}/main.css">
<body><div id="overlay" class="preview-overlay" role="status" aria-label="Loading"></div></body>
<script type="module" src="${ASSETS_PATH}/preview.js"></script>
</html>`;

/** The addresses from which a club’s posts on Twitter are loaded. */
const TWITTER_HOSTS = ['https://platform.twitter.com', 'https://syndication.twitter.com'];

/** The content policy of the websites’ pages. It allows the script for Google Analytics only if the club uses it. */
export function sitePolicy(analyticsScript = ''): string {
  const usesAnalytics = analyticsScript !== '';
  const scriptHash = createHash('sha256').update(analyticsScript).digest('base64');
  const analyticsScripts = usesAnalytics ? ` 'sha256-${scriptHash}' https://www.googletagmanager.com` : '';
  const analyticsHosts = usesAnalytics ? ' https://*.google-analytics.com' : '';
  const twitterHosts = TWITTER_HOSTS.join(' ');
  return [
    "default-src 'self'",
    `script-src 'self'${analyticsScripts} https://www.google.com https://www.gstatic.com ${twitterHosts}`,
    "style-src 'self' 'unsafe-inline'",
    'img-src * data:',
    `connect-src 'self'${analyticsHosts}`,
    `frame-src 'self' https://www.youtube-nocookie.com https://player.vimeo.com https://www.google.com ${twitterHosts}`,
    "base-uri 'none'",
    "form-action 'self'",
    "frame-ancestors 'self'",
  ].join('; ');
}

const MIME_TYPES: Record<string, string> = {
  css: 'text/css',
  js: 'text/javascript',
  woff2: 'font/woff2',
};

/** The files that all published pages share. */
export const staticPaths: Paths = {
  /** The page that the app shows in a frame as a preview. The app sends the content to it. */
  [`GET ${ASSETS_PATH}/preview` as const]: () =>
    new FileResponse('text/html', previewHtml, { 'content-security-policy': sitePolicy() }),
  [`GET ${ASSETS_PATH}/` as const]: ({ subpath }) => {
    const [, fontsPath, name = '', extension = ''] =
      /^(fonts\/)?([\w-]+)\.(css|js|woff2)$/.exec(subpath) ?? [];
    try {
      const folder = fontsPath ? FONTS_FOLDER : STATIC_FOLDER;
      const content = readFileSync(join(folder, `${name}.${extension}`));
      const cacheControl = extension === 'woff2' ? 'max-age=31536000, immutable' : 'max-age=60';
      return new FileResponse(MIME_TYPES[extension] ?? '', content, { 'cache-control': cacheControl });
    } catch {
      throw new StatusRefusal(404, 'We can’t find this file');
    }
  },
  /** Stands in for the list of public reCAPTCHA keys. */
  'GET /brivel/data/recpatchKeys.json': () => ({ default: '' }),
};
