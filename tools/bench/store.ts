// Measures the app's store in a real browser: writing all members of a club, changing one of them, and reading them
// all.
import type { Browser } from '@playwright/test';
import { build } from 'esbuild';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';

const store = 'apps/brivelII/src/app/session/data/store';

/** Times in milliseconds. Each is the median of several runs. */
export interface StoreTimes {
  writeAll: number;
  oneRowChanged: number;
  loadAll: number;
}

export interface StoreFigures extends StoreTimes {
  rows: number;
  /** The times with only the browser's database, for comparison. */
  alone: StoreTimes;
}

export async function benchStore(browser: Browser, rows = 10_000): Promise<StoreFigures> {
  const { outputFiles } = await build({
    entryPoints: { page: 'tools/bench/store-page.ts', 'store.worker': `${store}/store.worker.ts` },
    bundle: true,
    minify: true,
    write: false,
    format: 'esm',
    outdir: '/',
  });
  const scripts = new Map(outputFiles.map(({ path, text }) => [path, text]));
  const server = createServer(({ url = '' }, response) => {
    const script = scripts.get(`${url}.js`);
    response.setHeader('content-type', script ? 'text/javascript' : 'text/html');
    response.end(script ?? '<!doctype html><title>Store</title><script type="module" src="/page"></script>');
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const context = await browser.newContext();
  try {
    const page = await context.newPage();
    await page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}`);
    await page.waitForFunction('window.measure');
    return await page.evaluate(`measure(${rows})`);
  } finally {
    await context.close();
    server.close();
  }
}
