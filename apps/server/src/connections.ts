import { socketPath } from '@common/wire/connection';
import type { Frame } from '@common/wire/wire';
import type { IncomingMessage, Server } from 'node:http';
import { type WebSocket, WebSocketServer } from 'ws';
import { runInBackground } from './background';
import type { RequestDispatcher } from './request-dispatcher';
import { isMeant } from './sign-up/accounts';
import type { World } from './world';

/** The largest request in bytes, except for uploads. */
export const MAX_REQUEST_BYTES = 1_000_000;

/** An open websocket. */
export interface Connection {
  socket: WebSocket;
  /** 0 until the person has signed in. */
  userId: number;
  /** The credential with which the person has signed in. */
  credential: string;
  /** The QR code that the browser shows while it waits to be signed in. */
  qrId: string;
  /** The name that the app gave this connection. Pushes contain it, so that the app recognises those that it caused. */
  uuid: string;
}

/** Manages the websockets: answers their requests, and sends pushes to them. */
export class Connections {
  readonly openConnections = new Set<Connection>();

  constructor(
    private readonly world: World,
    private readonly dispatcher: RequestDispatcher,
  ) {}

  listen(http: Server) {
    const { world } = this;
    const server = new WebSocketServer({
      // The events of a large club are some megabytes, and a tenth of that when compressed.
      perMessageDeflate: { threshold: 2000, zlibDeflateOptions: { level: 4 } },
      server: http,
      path: socketPath,
      maxPayload: MAX_REQUEST_BYTES,
      handleProtocols: () => 'brivel',
    });
    server.on('connection', (socket, request) => this.addConnection(socket, request));
    // Without this listener, the process would end here if the port is taken, before `main.ts` can explain it.
    server.on('error', () => undefined);
    world.connectionUuidsOf = (id) =>
      [...this.openConnections].filter(({ userId }) => userId === id).map(({ uuid }) => uuid);
    world.signOutInvalidConnections = () => {
      for (const connection of this.openConnections) {
        const { userId, credential } = connection;
        if (userId && world.ownerOf(credential) !== userId) {
          Object.assign(connection, { userId: 0, credential: '' });
        }
      }
    };
    world.sendPush = ({ method, club, data, userIds, qrId, excludedConnection }) => {
      const { uuid: originUuid } = (excludedConnection ?? {}) as Partial<Connection>;
      const frame: Frame = {
        method: `b_${method}`,
        club,
        broadcastData: { ...(data as object), originUuid },
      };
      const text = JSON.stringify(frame);
      const hears = ({ userId, qrId: shown }: Connection) => {
        if (qrId) return shown === qrId;
        const member = world.membership(club, userId);
        if (!userId || (member && !isMeant(world, member))) return false;
        return userIds ? userIds.includes(userId) : !!member && !member.waiting;
      };
      const meant = [...this.openConnections].filter(
        (connection) => connection !== excludedConnection && hears(connection),
      );
      for (const connection of meant) {
        connection.socket.send(text);
        if (qrId) {
          connection.qrId = '';
        }
      }
      return meant.length;
    };
  }

  private addConnection(socket: WebSocket, { url = '', headers }: IncomingMessage) {
    const query = new URLSearchParams(url.split('?')[1]);
    const hash = /hash\.(\w+)/.exec(headers['sec-websocket-protocol'] ?? '')?.[1];
    const userId = this.dispatcher.verifiedUserId(query.get('userId'), hash);
    const connection: Connection = {
      socket,
      userId,
      credential: (userId && hash) || '',
      qrId: query.get('qrId') ?? '',
      uuid: query.get('uuid') ?? '',
    };
    this.openConnections.add(connection);
    if (userId) {
      this.world.recordActivity(userId);
    }
    socket.on('close', () => {
      this.openConnections.delete(connection);
      this.world.recordActivity(connection.userId);
    });
    socket.on('error', () => socket.terminate());
    socket.on('message', (data) => runInBackground(() => this.answerMessage(connection, String(data))));
  }

  private async answerMessage(connection: Connection, text: string) {
    const { socket, userId } = connection;
    const asked = parseJsonRecord(text);
    if (!asked) return socket.close(1007, 'A frame is a JSON record');
    if (asked['ping']) {
      return socket.send(JSON.stringify({ type: 'Ping', message: userId ? 'P' : 'inactive' }));
    }

    const answer = await this.dispatcher.answer(asked, connection);
    if (answer !== undefined) {
      socket.send(answer);
    }
  }
}

export function parseJsonRecord(text: string): Record<string, unknown> | undefined {
  try {
    const value = JSON.parse(text);
    return value && typeof value === 'object' && !Array.isArray(value) ? value : undefined;
  } catch {
    return undefined;
  }
}
