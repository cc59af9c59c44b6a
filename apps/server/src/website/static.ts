import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { File, type Paths, StatusRefusal } from '../handlers';

const here = join(import.meta.dirname, 'static');
const fonts = join(import.meta.dirname, '../../../libs/common/src/look/fonts');
const folder = '/bweb/21/qSitesDev';

/** What all pages of all clubs put in at their end. */
export const latestScripts = `<script src="${folder}/site.js" defer></script>`;

const types: Record<string, string> = {
  css: 'text/css',
  js: 'text/javascript',
  woff2: 'font/woff2',
};

/** The files that the published pages share, whatever the club. */
export const staticPaths: Paths = {
  [`GET ${folder}/` as const]: ({ rest }) => {
    const [, folderName, name = '', ending = ''] = /^(fonts\/)?([\w-]+)\.(css|js|woff2)$/.exec(rest) ?? [];
    try {
      const content = readFileSync(join(folderName ? fonts : here, `${name}.${ending}`));
      return new File(types[ending] ?? '', content, { 'access-control-allow-origin': '*' });
    } catch {
      throw new StatusRefusal(404, 'There is no such file');
    }
  },
  /** Public keys, by the list that a club's site belongs to. */
  'GET /brivel/data/recpatchKeys.json': () => ({ default: '' }),
};
