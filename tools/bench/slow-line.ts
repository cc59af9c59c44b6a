// A proxy that simulates a slow connection to a server. The browser could slow down the connection itself, but it counts
// websocket messages at their uncompressed size, which makes them ten times too slow. The proxy has a thread of its own.
// Otherwise the line would stand still while the server prepares a reply.
import { once } from 'node:events';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import { parentPort, workerData } from 'node:worker_threads';

/** How many bytes are sent before it is the turn of the next connection. */
const PIECE_BYTES = 4000;
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

export interface LineSpeed {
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

const { serverUrl, down, up, latency } = workerData as LineSpeed & { serverUrl: string };
const { port, hostname } = new URL(serverUrl);
const download = new SlowLine(down, latency / 2);
const upload = new SlowLine(up, latency / 2);
const proxy = createServer((browserSocket) => {
  const serverSocket = connect(Number(port), hostname);
  for (const socket of [browserSocket, serverSocket]) {
    socket.setNoDelay();
    socket.on('error', () => socket.destroy());
  }
  void download.forward(serverSocket, browserSocket);
  void upload.forward(browserSocket, serverSocket);
});
proxy.listen(0, hostname);
await once(proxy, 'listening');
const proxyPort = (proxy.address() as AddressInfo).port;
parentPort?.postMessage(`http://${hostname}:${proxyPort}`);
