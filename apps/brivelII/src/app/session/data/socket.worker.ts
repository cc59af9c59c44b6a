/// <reference lib="webworker" />
import { LONG_TEXT, toParts } from './long-frames';
import type { SocketEvent, SocketOrder } from './worker-socket';

const sockets = new Map<number, WebSocket>();
const tell = (event: SocketEvent) => postMessage(event);

addEventListener('message', ({ data }: MessageEvent<SocketOrder>) => {
  const { id } = data;
  if ('url' in data) {
    open(data);
  } else if ('text' in data) {
    void send(sockets.get(id), data);
  } else {
    sockets.get(id)?.close();
    sockets.delete(id);
  }
});

async function send(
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

function open({ id, url, protocols }: Extract<SocketOrder, { url: string }>): void {
  const socket = new WebSocket(url, protocols);
  sockets.set(id, socket);
  socket.onopen = () => tell({ id, isOpen: true });
  socket.onclose = ({ code }) => tell({ id, code });
  socket.onmessage = ({ data }) => {
    const text = String(data);
    const parts = text.length > LONG_TEXT ? toParts(text) : undefined;
    if (!parts) return tell({ id, text });
    for (const part of parts) {
      tell({ id, part });
    }
  };
}
