/// <reference lib="webworker" />
import { MAX_UNSPLIT_LENGTH, splitFrame } from './long-frames';
import type { FilesToLoad, SocketCommand, SocketEvent } from './worker-socket';

const sockets = new Map<number, WebSocket>();
const postEvent = (event: SocketEvent) => postMessage(event);

addEventListener('message', ({ data: command }: MessageEvent<SocketCommand>) => {
  const socket = sockets.get(command.id);
  if ('url' in command) {
    openSocket(command);
  } else if ('text' in command) {
    void sendText(socket, command);
  } else {
    socket?.close();
    sockets.delete(command.id);
  }
});

/**
 * Sends a text when the websocket is open. If it has to wait for files, the worker first downloads them into the browser's
 * cache.
 */
async function sendText(
  socket: WebSocket | undefined,
  { text, filesToLoadFirst }: { text: string; filesToLoadFirst?: FilesToLoad },
): Promise<void> {
  if (filesToLoadFirst) {
    const { appFile, appLength, largestFile, largestLength, otherFiles } = filesToLoadFirst;
    // The next files are requested a moment before the first one is complete, so that the line is never idle.
    await download(appFile, 0.8 * appLength);
    // The page downloads these files, too. But it will soon be busy with the app's code.
    const otherFilesDownloaded = otherFiles.map((file) => download(file));
    // The server needs some time for its reply, so don't wait for the rest of the largest file.
    await Promise.all([download(largestFile, 0.3 * largestLength), ...otherFilesDownloaded]);
  }
  if (socket?.readyState === WebSocket.CONNECTING) {
    socket.addEventListener('open', () => socket.send(text));
  } else {
    socket?.send(text);
  }
}

/**
 * Downloads a file into the browser's cache, and waits until this number of bytes has arrived. If that fails, the app loads
 * the file again by itself.
 */
async function download(file: string, awaitedBytes = Infinity): Promise<void> {
  try {
    const { body } = await fetch(file);
    const reader = body!.getReader();
    await readBytes(reader, awaitedBytes);
    // The browser only keeps a file that was read to its end.
    readBytes(reader, Infinity).catch(() => {});
  } catch {
    // The connection is used anyway.
  }
}

async function readBytes(reader: ReadableStreamDefaultReader<Uint8Array>, count: number): Promise<void> {
  let readCount = 0;
  while (readCount < count) {
    const { done, value } = await reader.read();
    if (done) return;
    readCount += value.length;
  }
}

function openSocket({ id, url, protocols }: Extract<SocketCommand, { url: string }>): void {
  const socket = new WebSocket(url, protocols);
  sockets.set(id, socket);
  socket.onopen = () => postEvent({ id, isOpen: true });
  socket.onclose = ({ code }) => postEvent({ id, code });
  socket.onmessage = ({ data }) => postReceivedText(id, String(data));
}

/** Passes a message of the server on to the app. A long message is split into parts. */
function postReceivedText(id: number, text: string): void {
  const parts = text.length > MAX_UNSPLIT_LENGTH ? splitFrame(text) : undefined;
  if (!parts) {
    postEvent({ id, text });
    return;
  }
  for (const part of parts) {
    postEvent({ id, part });
  }
}
