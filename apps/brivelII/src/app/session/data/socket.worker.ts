/// <reference lib="webworker" />
import { MAX_UNSPLIT_LENGTH, splitFrame } from './long-frames';
import type { SocketCommand, SocketEvent } from './worker-socket';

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

/** Sends a text when the websocket is open and all files in `filesToLoadFirst` except for the last are downloaded. */
async function sendText(
  socket: WebSocket | undefined,
  { text, filesToLoadFirst = [] }: { text: string; filesToLoadFirst?: string[] },
): Promise<void> {
  const [appFile, ...otherFiles] = filesToLoadFirst;
  if (appFile) {
    await download(appFile);
    // The page downloads these files, too. But it has just begun to run the app's code, which may delay it.
    const downloads = otherFiles.map(download);
    // The server needs some time for its reply, so don't wait for the last file, which is the largest.
    await Promise.all(downloads.slice(0, -1));
  }
  if (socket?.readyState === WebSocket.CONNECTING) {
    socket.addEventListener('open', () => socket.send(text));
  } else {
    socket?.send(text);
  }
}

/** Downloads a file into the browser's cache. If that fails, the app loads the file again by itself. */
async function download(file: string): Promise<void> {
  try {
    const response = await fetch(file);
    await response.arrayBuffer();
  } catch {
    // The connection is used anyway.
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
