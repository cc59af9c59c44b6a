// Measures the app's store in a real browser: writing all members of a club, changing one of them, and reading them
// all.
import type { Browser } from '@playwright/test';
import { build } from 'esbuild';
import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';

const storeFolder = 'apps/brivelII/src/app/session/data/store';

/** Times in milliseconds. Each is the median of several runs. */
export interface StoreTimes {
  writeAll: number;
  oneRowChanged: number;
  loadAll: number;
}

export interface StoreFigures extends StoreTimes {
  rows: number;
  /** The times with only the browser's database, for comparison. */
  browserOnly: StoreTimes;
}

/** Starts a small server with a page that runs the measurement, and opens this page in the browser. */
export async function benchStore(browser: Browser, rowCount = 10_000): Promise<StoreFigures> {
  const server = createPageServer(await buildScripts());
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const context = await browser.newContext();
  try {
    const page = await context.newPage();
    await page.goto(`http://127.0.0.1:${port}`);
    await page.waitForFunction('window.measure');
    return await page.evaluate(`measure(${rowCount})`);
  } finally {
    await context.close();
    server.close();
  }
}

/** Returns the code of the page and of the store's worker, by their paths. */
async function buildScripts(): Promise<Map<string, string>> {
  const { outputFiles } = await build({
    entryPoints: { page: 'tools/bench/store-page.ts', 'store.worker': `${storeFolder}/store.worker.ts` },
    bundle: true,
    minify: true,
    write: false,
    format: 'esm',
    outdir: '/',
  });
  return new Map(outputFiles.map(({ path, text }) => [path, text]));
}

function createPageServer(scripts: Map<string, string>): Server {
  const page = '<!doctype html><title>Store</title><script type="module" src="/page"></script>';
  return createServer(({ url = '' }, response) => {
    const script = scripts.get(`${url}.js`);
    response.setHeader('content-type', script ? 'text/javascript' : 'text/html');
    response.end(script ?? page);
  });
}
