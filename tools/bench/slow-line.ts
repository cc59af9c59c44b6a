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

/** One direction of the connection. All sockets share its speed. */
class SlowLine {
  /** The time at which the line has sent everything that it has received so far. */
  private isFreeAt = 0;

  constructor(
    private readonly bytesPerSecond: number,
    private readonly delay: number,
  ) {}

  /** Passes on everything from one socket to another, until the connection ends. */
  async forward(from: Socket, to: Socket): Promise<void> {
    try {
      for await (const data of from as AsyncIterable<Buffer>) {
        await this.send(data, to);
      }
    } catch {
      // The browser has closed the connection.
    }
    setTimeout(() => to.end(), this.delay);
  }

  private async send(data: Buffer, to: Socket): Promise<void> {
    for (let start = 0; start < data.length; start += PIECE_BYTES) {
      const piece = data.subarray(start, start + PIECE_BYTES);
      await this.waitForTurn(piece.length);
      setTimeout(() => {
        if (to.writable) {
          to.write(piece);
        }
      }, this.delay);
    }
  }

  /** Waits as long as the line needs for this number of bytes, and for everything that was sent before. */
  private async waitForTurn(byteCount: number): Promise<void> {
    const sendingTime = (byteCount / this.bytesPerSecond) * 1000;
    this.isFreeAt = Math.max(this.isFreeAt, performance.now()) + sendingTime;
    await pause(this.isFreeAt - performance.now());
  }
}

/**
 * Starts a proxy that simulates a slow connection to a server. The browser could slow down the connection itself, but it
 * counts websocket messages at their uncompressed size, which makes them ten times too slow.
 */
export async function startSlowProxy(serverUrl: string, { down, up, latency }: LineSpeed) {
  const { port, hostname } = new URL(serverUrl);
  const openSockets = new Set<Socket>();
  const download = new SlowLine(down, latency / 2);
  const upload = new SlowLine(up, latency / 2);
  const proxy = createServer((browserSocket) => {
    const serverSocket = connect(Number(port), hostname);
    for (const socket of [browserSocket, serverSocket]) {
      openSockets.add(socket);
      socket.setNoDelay();
      socket.on('error', () => socket.destroy());
      socket.on('close', () => openSockets.delete(socket));
    }
    void download.forward(serverSocket, browserSocket);
    void upload.forward(browserSocket, serverSocket);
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
