/// <reference lib="webworker" />
import { MAX_UNSPLIT_LENGTH, splitFrame } from './long-frames';
import type { SocketCommand, SocketEvent } from './worker-socket';

const sockets = new Map<number, WebSocket>();
const postEvent = (event: SocketEvent) => postMessage(event);

addEventListener('message', ({ data }: MessageEvent<SocketCommand>) => {
  const { id } = data;
  if ('url' in data) {
    openSocket(data);
  } else if ('text' in data) {
    void sendText(sockets.get(id), data);
  } else {
    sockets.get(id)?.close();
    sockets.delete(id);
  }
});

async function sendText(
  socket: WebSocket | undefined,
  { text, after = [] }: { text: string; after?: string[] },
): Promise<void> {
  // If a file can't be downloaded, the text is sent anyway. The app loads the file again by itself.
  const there = (file: string) => fetch(file).then((answer) => answer.arrayBuffer());
  for (const file of after) {
    await there(file).catch(() => undefined);
  }
  if (socket?.readyState === WebSocket.CONNECTING) {
    socket.addEventListener('open', () => socket.send(text));
  } else {
    socket?.send(text);
  }
}

function openSocket({ id, url, protocols }: Extract<SocketCommand, { url: string }>): void {
  const socket = new WebSocket(url, protocols);
  sockets.set(id, socket);
  socket.onopen = () => postEvent({ id, isOpen: true });
  socket.onclose = ({ code }) => postEvent({ id, code });
  socket.onmessage = ({ data }) => {
    const text = String(data);
    const parts = text.length > MAX_UNSPLIT_LENGTH ? splitFrame(text) : undefined;
    if (!parts) return postEvent({ id, text });
    for (const part of parts) {
      postEvent({ id, part });
    }
  };
}
