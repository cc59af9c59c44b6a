import { once } from 'node:events';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';

/** How many bytes are sent before it is the turn of the next connection. */
const PIECE = 4000;
const pause = (ms: number) => new Promise((later) => setTimeout(later, ms));

/**
 * Starts a proxy that simulates a slow connection to a server. `down` and `up` are in bytes a second, `latency` is in
 * milliseconds. The browser could slow down the connection itself, but it counts websocket messages at their
 * uncompressed size, which makes them ten times too slow.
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
        // The browser has closed the connection.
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
