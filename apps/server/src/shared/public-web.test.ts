/*
 * Checks that `loadPublicPage` refuses hosts that lead to this machine. A local server records its
 * requests in `asked`, and a replaced `dns.lookup` decides where names point.
 */
import dns from 'node:dns';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, expect, it, vi } from 'vitest';
import { loadPublicPage } from './public-web';

const asked: string[] = [];
const neighbour = createServer((request, answer) => {
  asked.push(request.url ?? '');
  answer.end('secret');
});

afterEach(() => vi.restoreAllMocks());

it('refuses to read a page from this machine, even if the host name points here only later', async () => {
  await new Promise<void>((open) => neighbour.listen(0, '127.0.0.1', open));
  const { port } = neighbour.address() as AddressInfo;
  // `one.example` takes the first answer, `two.example` the second and `changes.example` the
  // third. A second look-up for `changes.example` would take the last one and reach the local
  // server.
  const found: string[][] = [['127.0.0.1'], ['203.0.113.1', '127.0.0.1'], ['203.0.113.1'], ['127.0.0.1']];
  vi.spyOn(dns, 'lookup').mockImplementation(((_: string, __: object, done: (...told: unknown[]) => void) => {
    const addresses = found.shift() ?? ['127.0.0.1'];
    done(
      null,
      addresses.map((address) => ({ address, family: 4 })),
    );
  }) as never);
  // The URL parser turns 2130706433 into 127.0.0.1. The first three hosts are refused before any
  // look-up, so they take nothing from `found`.
  const hosts = ['127.0.0.1', '2130706433', '[::1]', 'one.example', 'two.example', 'changes.example'];
  for (const host of hosts) {
    const page = loadPublicPage(new URL(`http://${host}:${port}/outbox`));
    await expect(page, host).rejects.toThrow('We can’t open this page');
  }
  expect(asked).toEqual([]);
  neighbour.close();
});
