import { socketPath } from '@common/wire/connection';
import type { Frame } from '@common/wire/wire';
import type { IncomingMessage, Server } from 'node:http';
import { type WebSocket, WebSocketServer } from 'ws';
import { runInBackground } from './background';
import type { RequestDispatcher } from './request-dispatcher';
import { isInvitedPerson } from './sign-up/accounts';
import type { OutgoingPush, World } from './world';

/** The largest request in bytes, except for uploads. */
export const MAX_REQUEST_BYTES = 1_000_000;

/** An open websocket, and the person who has signed in on it. */
export interface Connection {
  socket: WebSocket;
  /** 0 until the person has signed in. */
  userId: number;
  /** The credential with which the person has signed in. */
  credential: string;
  /** The id of the QR code that the browser shows. People scan the code with their phone to sign in this browser. */
  qrId: string;
  /** The id that the app gave this connection. A push contains the id of the connection that caused it. */
  uuid: string;
}

/** The code with which a websocket closes after a message that can’t be read. */
const INVALID_DATA_CODE = 1007;

/** The answers to a ping. They tell the app whether the person is still signed in. */
const SIGNED_IN_MESSAGE = 'P';
const SIGNED_OUT_MESSAGE = 'inactive';

/** Manages the websockets: answers their requests, and sends pushes to them. */
export class Connections {
  readonly openConnections = new Set<Connection>();

  constructor(
    private readonly world: World,
    private readonly dispatcher: RequestDispatcher,
  ) {}

  listen(http: Server) {
    const server = new WebSocketServer({
      // A large club’s events take several megabytes. Compression reduces them to a tenth.
      perMessageDeflate: { threshold: 2000 },
      server: http,
      path: socketPath,
      maxPayload: MAX_REQUEST_BYTES,
      handleProtocols: () => 'brivel',
    });
    server.on('connection', (socket, request) => this.addConnection(socket, request));
    // If the port is taken, `main.ts` tells the developer. Without this listener, the process would end before that.
    server.on('error', () => undefined);
    this.world.connectionUuidsOf = (userId) => this.connectionUuidsOf(userId);
    this.world.signOutInvalidConnections = () => this.signOutInvalidConnections();
    this.world.sendPush = (push) => this.sendPush(push);
  }

  private connectionUuidsOf(userId: number): string[] {
    return [...this.openConnections]
      .filter((connection) => connection.userId === userId)
      .map(({ uuid }) => uuid);
  }

  private signOutInvalidConnections(): void {
    for (const connection of this.openConnections) {
      const { userId, credential } = connection;
      const isCredentialValid = this.world.ownerOf(credential) === userId;
      if (userId && !isCredentialValid) {
        Object.assign(connection, { userId: 0, credential: '' });
      }
    }
  }

  /** Sends a push to everybody who may see it. Returns to how many connections it was sent. */
  private sendPush(push: OutgoingPush): number {
    const { method, club, data, qrId, originConnection } = push;
    const originUuid = (originConnection as Connection | undefined)?.uuid;
    const frame: Frame = {
      method: `b_${method}`,
      club,
      broadcastData: { ...(data as object), originUuid },
    };
    const text = JSON.stringify(frame);
    const receivers = [...this.openConnections].filter(
      (connection) => connection !== originConnection && this.mayReceive(connection, push),
    );
    for (const connection of receivers) {
      connection.socket.send(text);
    }
    if (qrId) {
      endQrCode(receivers);
    }
    return receivers.length;
  }

  private mayReceive({ userId, qrId }: Connection, push: OutgoingPush): boolean {
    if (push.qrId) return qrId === push.qrId;
    if (!userId) return false;

    const member = this.world.membership(push.club, userId);
    // The club may have typed a wrong email address in its invitation. Until the member has confirmed the invited
    // address, they may be a stranger, and get no pushes.
    const mayBeStranger = !!member && !isInvitedPerson(this.world, member);
    if (mayBeStranger) return false;
    if (push.userIds) return push.userIds.includes(userId);

    const isAcceptedMember = !!member && !member.waiting;
    return isAcceptedMember;
  }

  private addConnection(socket: WebSocket, { url = '', headers }: IncomingMessage) {
    const query = new URLSearchParams(url.split('?')[1]);
    const protocols = headers['sec-websocket-protocol'] ?? '';
    const [, credential = ''] = /hash\.(\w+)/.exec(protocols) ?? [];
    const userId = this.dispatcher.verifiedUserId(query.get('userId'), credential);
    const connection: Connection = {
      socket,
      userId,
      credential: userId ? credential : '',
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
    const request = parseJsonRecord(text);
    if (!request) {
      socket.close(INVALID_DATA_CODE, 'A frame is a JSON record');
      return;
    }
    const isPing = !!request['ping'];
    if (isPing) {
      const message = userId ? SIGNED_IN_MESSAGE : SIGNED_OUT_MESSAGE;
      socket.send(JSON.stringify({ type: 'Ping', message }));
      return;
    }

    const answer = await this.dispatcher.answer(request, connection);
    if (answer !== undefined) {
      socket.send(answer);
    }
  }
}

/** Forgets the QR code that these browsers show, because it can sign in a browser only once. */
function endQrCode(connections: readonly Connection[]): void {
  for (const connection of connections) {
    connection.qrId = '';
  }
}

/** Returns undefined if the text is no JSON, or if it is a list or a single value. */
export function parseJsonRecord(text: string): Record<string, unknown> | undefined {
  try {
    const value = JSON.parse(text);
    const isRecord = !!value && typeof value === 'object' && !Array.isArray(value);
    return isRecord ? value : undefined;
  } catch {
    return undefined;
  }
}
