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

/** Sends a text when the files in `filesToLoadFirst` have been downloaded and the websocket is open. */
async function sendText(
  socket: WebSocket | undefined,
  { text, filesToLoadFirst = [] }: { text: string; filesToLoadFirst?: string[] },
): Promise<void> {
  for (const file of filesToLoadFirst) {
    // If a file can't be downloaded, the text is sent anyway. The app loads the file again by itself.
    await download(file).catch(() => undefined);
  }
  if (socket?.readyState === WebSocket.CONNECTING) {
    socket.addEventListener('open', () => socket.send(text));
  } else {
    socket?.send(text);
  }
}

async function download(file: string): Promise<ArrayBuffer> {
  const response = await fetch(file);
  return response.arrayBuffer();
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
