import { once } from 'node:events';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';

/** How many bytes are sent before it is the turn of the next connection. */
const PIECE_BYTES = 4000;
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

interface LineSpeed {
  /** Bytes a second from the server to the browser. */
  down: number;
  /** Bytes a second from the browser to the server. */
  up: number;
  /** The time in milliseconds until an answer arrives, even if it is tiny. */
  latency: number;
}

/**
 * Starts a proxy that simulates a slow connection to a server. The browser could slow down the connection itself, but it
 * counts websocket messages at their uncompressed size, which makes them ten times too slow.
 */
export async function startSlowProxy(serverUrl: string, { down, up, latency }: LineSpeed) {
  const { port, hostname } = new URL(serverUrl);
  const openSockets = new Set<Socket>();
  const download = createForwarder(down, latency / 2);
  const upload = createForwarder(up, latency / 2);
  const proxy = createServer((browserSocket) => {
    const serverSocket = connect(Number(port), hostname);
    for (const socket of [browserSocket, serverSocket]) {
      openSockets.add(socket);
      socket.setNoDelay();
      socket.on('error', () => socket.destroy());
      socket.on('close', () => openSockets.delete(socket));
    }
    void download(serverSocket, browserSocket);
    void upload(browserSocket, serverSocket);
  });
  proxy.listen(0, hostname);
  await once(proxy, 'listening');
  const proxyPort = (proxy.address() as AddressInfo).port;
  return {
    url: `http://${hostname}:${proxyPort}`,
    close: () => {
      proxy.close();
      openSockets.forEach((socket) => socket.destroy());
    },
  };
}

/**
 * Creates a function that passes on everything from one socket to another. All connections that use the same function
 * share its speed.
 */
function createForwarder(bytesPerSecond: number, delay: number) {
  /** The time at which the line has sent everything that it has received so far. */
  let isFreeAt = 0;
  return async (from: Socket, to: Socket): Promise<void> => {
    try {
      for await (const data of from as AsyncIterable<Buffer>) {
        for (let start = 0; start < data.length; start += PIECE_BYTES) {
          const piece = data.subarray(start, start + PIECE_BYTES);
          const sendingTime = (piece.length / bytesPerSecond) * 1000;
          isFreeAt = Math.max(isFreeAt, performance.now()) + sendingTime;
          await pause(isFreeAt - performance.now());
          setTimeout(() => to.writable && to.write(piece), delay);
        }
      }
    } catch {
      // The browser has closed the connection.
    }
    setTimeout(() => to.end(), delay);
  };
}
