import { DAY_MS } from '@common/time';
import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { clockOf } from '../clock';
import { FileResponse, refuseUnless, type Paths } from '../handlers';
import type { World } from '../world';

const types: Record<string, string> = {
  css: 'text/css',
  html: 'text/html',
  js: 'text/javascript',
  woff2: 'font/woff2',
};

/** How long a request for new letters waits for one, in milliseconds. */
const patience = 25_000;

/** The page that shows all emails and text messages, where people find their login code. */
export const outboxPaths = (world: World): Paths => ({
  'GET /outbox': () => file('./page.html'),
  'GET /outbox/page.css': () => file('./page.css'),
  'GET /outbox/page.js': () => file('./page.js'),
  'GET /outbox/look/': ({ rest }) => {
    refuseUnless(/^[\w/-]+\.(css|woff2)$/.test(rest), 'We can’t find this file');
    return file(`../../../libs/common/src/look/${rest}`);
  },
  'POST /outbox/day': () => clockOf(world).advanceBy(DAY_MS),
  'GET /outbox/letters': async ({ query }) => {
    const { outbox } = world;
    const after = Number(query.get('after'));
    const restarted = after > outbox.letters.length;
    if (after === outbox.letters.length) {
      await new Promise<void>((next) => {
        const leave = outbox.read(() => done());
        const timer = setTimeout(() => done(), patience).unref();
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

async function file(path: string) {
  const content = await readFile(fileURLToPath(new URL(path, import.meta.url)));
  return new FileResponse(types[path.split('.').at(-1) ?? ''] ?? 'text/plain', content);
}
