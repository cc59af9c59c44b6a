import { DAY_MS } from '@common/time';
import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { clockOf } from '../clock';
import { FileResponse, refuseUnless, type Paths } from '../handlers';
import type { World } from '../world';
import type { Outbox } from './outbox';

const CONTENT_TYPES: Record<string, string> = {
  css: 'text/css',
  html: 'text/html',
  js: 'text/javascript',
  woff2: 'font/woff2',
};

/**
 * How long a request waits for a new letter. After that, it returns an empty list, and the page sends the next request.
 */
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
  /** Returns the letters that the page doesn’t show yet. If there are none, the request waits for the next letter. */
  'GET /outbox/letters': async ({ query }) => {
    const { letters } = world.outbox;
    const lastShownId = Number(query.get('after'));
    const hasServerRestarted = lastShownId > letters.length;
    const isUpToDate = lastShownId === letters.length;
    if (isUpToDate) {
      await nextLetterOrTimeout(world.outbox);
    }
    const newLetters = hasServerRestarted ? letters : letters.filter(({ id }) => id > lastShownId);
    return { hasServerRestarted, letters: newLetters };
  },
});

function nextLetterOrTimeout(outbox: Outbox): Promise<void> {
  return new Promise<void>((resolve) => {
    const stopWaiting = () => {
      clearTimeout(timer);
      removeListener();
      resolve();
    };
    const removeListener = outbox.onNewLetter(stopWaiting);
    const timer = setTimeout(stopWaiting, MAX_WAIT_MS).unref();
  });
}

async function readPageFile(path: string) {
  const content = await readFile(fileURLToPath(new URL(path, import.meta.url)));
  const extension = path.split('.').at(-1) ?? '';
  return new FileResponse(CONTENT_TYPES[extension] ?? 'text/plain', content);
}
