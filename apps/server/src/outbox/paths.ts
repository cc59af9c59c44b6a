import { DAY_MS } from '@common/time';
import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { clockOf } from '../clock';
import { FileResponse, refuseUnless, type Paths } from '../handlers';
import type { World } from '../world';

const CONTENT_TYPES: Record<string, string> = {
  css: 'text/css',
  html: 'text/html',
  js: 'text/javascript',
  woff2: 'font/woff2',
};

/** How long a request for new letters waits for one, in milliseconds. */
const MAX_WAIT_MS = 25_000;

/** The page that shows all emails and text messages, where people find their login code. */
export const outboxPaths = (world: World): Paths => ({
  'GET /outbox': () => readPageFile('./page.html'),
  'GET /outbox/page.css': () => readPageFile('./page.css'),
  'GET /outbox/page.js': () => readPageFile('./page.js'),
  'GET /outbox/look/': ({ subpath }) => {
    refuseUnless(/^[\w/-]+\.(css|woff2)$/.test(subpath), 'We can’t find this file');
    return readPageFile(`../../../libs/common/src/look/${subpath}`);
  },
  'POST /outbox/day': () => clockOf(world).advanceBy(DAY_MS),
  'GET /outbox/letters': async ({ query }) => {
    const { outbox } = world;
    const after = Number(query.get('after'));
    const restarted = after > outbox.letters.length;
    if (after === outbox.letters.length) {
      await new Promise<void>((next) => {
        const leave = outbox.onNewLetter(() => done());
        const timer = setTimeout(() => done(), MAX_WAIT_MS).unref();
        const done = () => {
          clearTimeout(timer);
          leave();
          next();
        };
      });
    }
    return { restarted, letters: outbox.letters.filter(({ id }) => restarted || id > after) };
  },
});

async function readPageFile(path: string) {
  const content = await readFile(fileURLToPath(new URL(path, import.meta.url)));
  return new FileResponse(CONTENT_TYPES[path.split('.').at(-1) ?? ''] ?? 'text/plain', content);
}
