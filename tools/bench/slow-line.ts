import { once } from 'node:events';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';

/** So much goes at once before others have their turn. */
const PIECE = 4000;
const pause = (ms: number) => new Promise((later) => setTimeout(later, ms));

/**
 * A server behind a line of so many bytes a second, with so much time to get there and back. The browser's own brake
 * counts what a websocket brings after it was unpacked, ten times of what a phone waits for.
 */
export async function slowLine(to: string, { down, up, latency }: Record<'down' | 'up' | 'latency', number>) {
  const { port, hostname } = new URL(to);
  const open = new Set<Socket>();
  const line = (rate: number) => {
    let free = 0;
    return async (from: Socket, into: Socket) => {
      try {
        for await (const data of from as AsyncIterable<Buffer>) {
          for (let at = 0; at < data.length; at += PIECE) {
            const piece = data.subarray(at, at + PIECE);
            free = Math.max(free, performance.now()) + (piece.length / rate) * 1000;
            await pause(free - performance.now());
            setTimeout(() => into.writable && into.write(piece), latency / 2);
          }
        }
      } catch {
        // The browser turned away.
      }
      setTimeout(() => into.end(), latency / 2);
    };
  };
  const [download, upload] = [line(down), line(up)];
  const server = createServer((browser) => {
    const app = connect(Number(port), hostname);
    for (const socket of [browser, app]) {
      open.add(socket.setNoDelay());
      socket.on('error', () => socket.destroy()).on('close', () => open.delete(socket));
    }
    void download(app, browser);
    void upload(browser, app);
  }).listen(0, hostname);
  await once(server, 'listening');
  return {
    url: `http://${hostname}:${(server.address() as AddressInfo).port}`,
    close: () => {
      server.close();
      for (const socket of open) {
        socket.destroy();
      }
    },
  };
}
