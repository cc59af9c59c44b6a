import { maxLengthOf } from '@common/text-lengths';
import { socketPath } from '@common/wire/connection';
import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from 'node:http';
import { brotliCompressSync, constants } from 'node:zlib';
import { areas } from './areas';
import { type Connection, MAX_REQUEST_BYTES, parseJsonRecord } from './connections';
import { splitFields } from './form-parts';
import {
  allowsUpload,
  FileResponse,
  type PathRequest,
  Redirect,
  Refusal,
  Session,
  StatusRefusal,
} from './handlers';
import { outboxPaths } from './outbox/paths';
import type { RequestDispatcher } from './request-dispatcher';
import type { World } from './world';

/** The largest upload in bytes: a document with its form. Larger files are sent in parts. */
const MAX_UPLOAD_BYTES = 110_000_000;
/** The longest text in each form field that holds a picture or a file of a website. */
const MAX_FILE_FIELD_LENGTHS = new Map([
  ...['imageData', 'imageDataString', 'thumbImageDataString'].map(
    (name) => [name, MAX_UPLOAD_BYTES] as const,
  ),
  ...['contents', 'before'].map((name) => [name, 5_000_000] as const),
]);

const MAX_FIELD_NAME_LENGTH = 100;

/** Answers the HTTP paths of all areas, and requests that are too long for the websocket. */
export function createPathHandler(
  world: World,
  dispatcher: RequestDispatcher,
  connections: ReadonlySet<Connection>,
) {
  const paths = new Map(
    [outboxPaths, ...areas.map((area) => area.paths)].flatMap((of) => Object.entries(of?.(world) ?? {})),
  );

  /** Returns false if no area has this path. */
  return async (request: IncomingMessage, response: ServerResponse): Promise<boolean> => {
    const { pathname, searchParams: query } = new URL(request.url ?? '/', 'http://local');
    const long = request.method === 'POST' && pathname === socketPath;
    const path = findPathHandler(paths, `${request.method} ${pathname}`, query);
    if (!path && !long) return false;

    const largest = path && allowsUpload(path.answer) ? MAX_UPLOAD_BYTES : MAX_REQUEST_BYTES;
    const body = await readBody(request, largest);
    if (!body) {
      response.writeHead(413).end('error');
    } else if (long) {
      const asked = parseJsonRecord(body.toString());
      // The sender’s websocket gets no push about what this request changes.
      const beside = [...connections].find(({ uuid }) => uuid && uuid === query.get('uuid'));
      const answer = asked && (await dispatcher.answer(asked, undefined, beside));
      if (asked && answer === undefined) {
        response.destroy();
      } else {
        sendResponse(response, asked ? 200 : 400, 'application/json', answer ?? '{}');
      }
    } else if (path) {
      const files = allowsUpload(path.answer) ? MAX_FILE_FIELD_LENGTHS : undefined;
      const longest = (name: string) => maxLengthOf(name, files?.get(name));
      const fields = parseFields(request.headers['content-type'] ?? '', body, longest);
      const who = { ...Object.fromEntries(query), ...fields };
      const isTooLong = ([name, text]: [string, string]) => text.length > longest(name);
      if (!fields || Object.entries(who).some(isTooLong)) {
        response.writeHead(413).end('error');
        return true;
      }
      const [, bearer = ''] = /^Bearer (.+)$/.exec(request.headers.authorization ?? '') ?? [];
      const credential = bearer || who['userHash'] || '';
      const userId = world.ownerOf(credential);
      const pass = world.passFor(bearer);
      await runPathHandler(response, pathname, path.answer, request.headers, {
        query,
        fields,
        body,
        userId,
        ipAddress: ipAddressOf(request),
        pass,
        sessionIn: (club) => new Session(world, userId, club, undefined, credential, pass),
        language: request.headers['accept-language']?.startsWith('es') ? 'es' : 'en',
        subpath: path.rest,
      });
    }
    return true;
  };
}

type PathHandler = (request: PathRequest) => unknown;

/**
 * The network address of the sender. Only a local proxy can reach the server, so only the last entry, which the proxy
 * added, can be trusted.
 */
function ipAddressOf({ headers, socket }: IncomingMessage): string {
  const forwarded = String(headers['x-forwarded-for'] ?? '');
  return forwarded.split(',').at(-1)?.trim() || (socket.remoteAddress ?? '');
}

async function runPathHandler(
  response: ServerResponse,
  path: string,
  answer: PathHandler,
  { range, 'accept-encoding': encodings }: IncomingHttpHeaders,
  request: PathRequest,
) {
  try {
    const given = await answer(request);
    if (given instanceof FileResponse) {
      sendFile(response, compressIfUseful(given, encodings), range);
    } else if (given instanceof Redirect) {
      response.writeHead(301, { location: given.address, 'cache-control': 'no-store' }).end();
    } else if (typeof given === 'string') {
      sendResponse(response, 200, 'text/plain', given);
    } else {
      sendResponse(response, 200, 'application/json', JSON.stringify(given ?? {}));
    }
  } catch (error) {
    if (!(error instanceof Refusal)) {
      console.error(error);
    }
    if (error instanceof StatusRefusal)
      return sendResponse(response, error.status, 'text/plain', error.message);
    // Callers of an action expect the word "error", and callers of a picture expect a 404.
    const refused = path.includes('.do') ? 200 : 404;
    sendResponse(response, error instanceof Refusal ? refused : 500, 'text/plain', 'error');
  }
}

/**
 * Finds the handler for an exact path, or for the folder that contains it. A path such as "…/?forward=json" only
 * matches with this query, and leaves other requests to the app’s pages.
 */
function findPathHandler(paths: Map<string, PathHandler>, asked: string, query: URLSearchParams) {
  const answer = paths.get(asked);
  if (answer) return { answer, rest: '' };
  for (const [named, inFolder] of paths) {
    const [path = '', condition = ''] = named.split('?');
    const [name = '', value] = condition.split('=');
    if (condition && query.get(name) !== value) continue;
    if (path.endsWith('/') && asked.startsWith(path)) {
      return { answer: inFolder, rest: decodeURIComponent(asked.slice(path.length)) };
    }
  }
  return undefined;
}

/**
 * Returns the fields of a form or JSON body, or undefined if they are too many or too long. Anybody can send them, so
 * this has to be cheap.
 */
function parseFields(
  type: string,
  body: Buffer,
  longest: (name: string) => number,
): Record<string, string> | undefined {
  if (type.startsWith('application/x-www-form-urlencoded')) {
    const parts = splitFields(body, '&')?.filter(({ length }) => length);
    const fields = parts?.flatMap((part) => decodeField(part, longest) ?? []);
    return fields && fields.length === parts?.length ? Object.fromEntries(fields) : undefined;
  }
  // A larger body is a file, and the path’s handler reads it itself.
  if (!type.startsWith('application/json') || body.length > MAX_REQUEST_BYTES) return {};
  // Records aren’t text. Handlers read them with `parseForm`.
  const plain = Object.entries(parseJsonRecord(body.toString()) ?? {}).filter(
    ([, value]) => typeof value !== 'object',
  );
  return Object.fromEntries(plain.map(([name, value]) => [name, String(value)]));
}

/** A character can take three bytes, and each byte can be written as "%" with two digits. */
const MAX_ENCODED_CHARACTER_BYTES = 9;

/** Decodes one field. Returns undefined if it is too long, which is checked before decoding. */
function decodeField(part: Buffer, longest: (name: string) => number): [[string, string]] | undefined {
  const end = part.indexOf('=');
  const [name, text] = end < 0 ? [part] : [part.subarray(0, end), part.subarray(end + 1)];
  if (name.length > MAX_FIELD_NAME_LENGTH * MAX_ENCODED_CHARACTER_BYTES) return undefined;

  const field = decodeFormText(name);
  if (!text) return [[field, '']];
  return text.length > longest(field) * MAX_ENCODED_CHARACTER_BYTES
    ? undefined
    : [[field, decodeFormText(text)]];
}

const PERCENT_SIGN = 37;
const PLUS_SIGN = 43;
const SPACE = 32;
/** The value of each byte as a hexadecimal digit, or -1. */
const hexDigitValues = Int8Array.from({ length: 256 }, (_, code) =>
  '0123456789abcdef'.indexOf(String.fromCharCode(code).toLowerCase()),
);

/** Decodes a form field like `URLSearchParams`, which would need gigabytes for a long text with many "+". */
function decodeFormText(escaped: Buffer): string {
  const bytes = Buffer.allocUnsafe(escaped.length);
  const last = escaped.length - 3;
  let end = 0;
  for (let at = 0; at < escaped.length; at++) {
    const byte = escaped[at]!;
    let code = byte === PLUS_SIGN ? SPACE : byte;
    if (byte === PERCENT_SIGN && at <= last) {
      const [high, low] = [hexDigitValues[escaped[at + 1]!]!, hexDigitValues[escaped[at + 2]!]!];
      if (high >= 0 && low >= 0) {
        code = high * 16 + low;
        at += 2;
      }
    }
    bytes[end++] = code;
  }
  return bytes.toString('utf8', 0, end);
}

async function readBody(request: IncomingMessage, largest: number): Promise<Buffer | undefined> {
  const parts: Buffer[] = [];
  let size = 0;
  for await (const part of request) {
    size += part.length;
    if (size > largest) return undefined;
    parts.push(part);
  }
  return Buffer.concat(parts);
}

/** Compresses texts, to about a quarter of their size. */
function compressIfUseful(file: FileResponse, encodings: string | string[] = ''): FileResponse {
  const { type, content, headers, status } = file;
  if (!encodings.includes('br') || !/^text\/|json$|xml$/.test(type) || content.length < 1000) return file;
  const quality = { params: { [constants.BROTLI_PARAM_QUALITY]: 5 } };
  return new FileResponse(
    type,
    brotliCompressSync(content, quality),
    { ...headers, 'content-encoding': 'br' },
    status,
  );
}

function sendFile(response: ServerResponse, { type, content, headers, status }: FileResponse, range = '') {
  const bytes = typeof content === 'string' ? Buffer.from(content) : content;
  const [, from = '', to = ''] = /^bytes=(\d*)-(\d*)$/.exec(range) ?? [];
  const media = { 'accept-ranges': 'bytes', 'access-control-allow-origin': '*', ...headers };
  if (!from && !to) return sendResponse(response, status, type, bytes, media);

  const last = bytes.length - 1;
  const start = from ? Number(from) : Math.max(0, bytes.length - Number(to));
  const end = from && to ? Math.min(Number(to), last) : last;
  if (start > end) {
    return sendResponse(response, 416, 'text/plain', '', { 'content-range': `bytes */${bytes.length}` });
  }

  const part = { ...media, 'content-range': `bytes ${start}-${end}/${bytes.length}` };
  sendResponse(response, 206, type, bytes.subarray(start, end + 1), part);
}

function sendResponse(
  response: ServerResponse,
  status: number,
  type: string,
  content: string | Buffer,
  headers: Record<string, string> = {},
) {
  const charset = type.startsWith('text/') || type.endsWith('json') ? '; charset=utf-8' : '';
  response.writeHead(status, {
    'content-length': Buffer.byteLength(content),
    'content-type': type + charset,
    'x-content-type-options': 'nosniff',
    'cache-control': /^(image|video)\//.test(type) ? 'max-age=3600' : 'no-store',
    // Uploaded files may contain scripts. This policy stops them if somebody opens the file itself.
    'content-security-policy':
      type === 'text/html'
        ? "default-src 'self'; img-src 'self' data:; require-trusted-types-for 'script'; trusted-types"
        : "default-src 'none'; style-src 'unsafe-inline'; media-src 'self'; sandbox",
    ...headers,
  });
  response.end(content);
}
