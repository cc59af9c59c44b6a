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
import { createExternalServicePage } from './outbox/outside-frame';
import { outboxPaths } from './outbox/paths';
import type { RequestDispatcher } from './request-dispatcher';
import type { World } from './world';

/** The largest upload in bytes: a document with its form. Larger files are sent in parts. */
const MAX_UPLOAD_BYTES = 110_000_000;
const MAX_WEBSITE_FILE_LENGTH = 5_000_000;
/** The longest text in each form field that holds a picture or a file of a website. */
const MAX_FILE_FIELD_LENGTHS = new Map([
  ['imageData', MAX_UPLOAD_BYTES],
  ['imageDataString', MAX_UPLOAD_BYTES],
  ['thumbImageDataString', MAX_UPLOAD_BYTES],
  ['contents', MAX_WEBSITE_FILE_LENGTH],
  ['before', MAX_WEBSITE_FILE_LENGTH],
]);

const MAX_FIELD_NAME_LENGTH = 100;

type PathHandler = (request: PathRequest) => unknown;

/** A path’s handler, and the part of the address that follows the path. */
interface FoundHandler {
  handler: PathHandler;
  subpath: string;
}

/** Returns the longest text that a form field with this name may have. */
type MaxLengthOf = (name: string) => number;

/**
 * Creates the function that answers the HTTP paths of all areas, and requests that are too long for the websocket. It
 * returns false if no area has the path.
 */
export function createPathHandler(
  world: World,
  dispatcher: RequestDispatcher,
  connections: ReadonlySet<Connection>,
) {
  const pathLists = [outboxPaths, ...areas.map((area) => area.paths)];
  const handlers = new Map(pathLists.flatMap((pathsOf) => Object.entries(pathsOf?.(world) ?? {})));

  return async (request: IncomingMessage, response: ServerResponse): Promise<boolean> => {
    const { pathname, searchParams: query } = new URL(request.url ?? '/', 'http://local');
    const isLongRequest = request.method === 'POST' && pathname === socketPath;
    const found = findPathHandler(handlers, `${request.method} ${pathname}`, query);
    if (!found && !isLongRequest) return false;

    const maxBytes = found && allowsUpload(found.handler) ? MAX_UPLOAD_BYTES : MAX_REQUEST_BYTES;
    const body = await readBody(request, maxBytes);
    if (!body) {
      refuseTooLarge(response);
    } else if (isLongRequest) {
      // Find the websocket of the device that sent this request. It gets no pushes about its own changes.
      const uuid = query.get('uuid');
      const origin = [...connections].find((connection) => connection.uuid && connection.uuid === uuid);
      await answerLongRequest(response, body, dispatcher, origin);
    } else if (found) {
      const pathRequest = createPathRequest(world, request, { query, body, found });
      if (pathRequest) {
        await runPathHandler(response, pathname, found.handler, request.headers, pathRequest);
      } else {
        refuseTooLarge(response);
      }
    }
    return true;
  };
}

function refuseTooLarge(response: ServerResponse): void {
  response.writeHead(413).end('error');
}

/** Answers a request that the app has sent by HTTP, because it is too long for the websocket. */
async function answerLongRequest(
  response: ServerResponse,
  body: Buffer,
  dispatcher: RequestDispatcher,
  origin: Connection | undefined,
): Promise<void> {
  const request = parseJsonRecord(body.toString());
  if (!request) {
    sendResponse(response, 400, 'application/json', '{}');
    return;
  }

  // The request didn’t come through a websocket, so it can’t sign one in.
  const connection = undefined;
  const answer = await dispatcher.answer(request, connection, origin);
  if (answer === undefined) {
    response.destroy();
  } else {
    sendResponse(response, 200, 'application/json', answer);
  }
}

/** Reads the fields and the sender of an HTTP request. Returns undefined if a field is too long. */
function createPathRequest(
  world: World,
  request: IncomingMessage,
  { query, body, found }: { query: URLSearchParams; body: Buffer; found: FoundHandler },
): PathRequest | undefined {
  const { headers } = request;
  const maxFileLengths = allowsUpload(found.handler) ? MAX_FILE_FIELD_LENGTHS : undefined;
  const maxLength: MaxLengthOf = (name) => maxLengthOf(name, maxFileLengths?.get(name));
  const fields = parseFields(headers['content-type'] ?? '', body, maxLength);
  if (!fields) return undefined;

  const allFields = { ...Object.fromEntries(query), ...fields };
  const hasLongField = Object.entries(allFields).some(([name, text]) => text.length > maxLength(name));
  if (hasLongField) return undefined;

  const [, bearer = ''] = /^Bearer (.+)$/.exec(headers.authorization ?? '') ?? [];
  const credential = bearer || allFields['userHash'] || '';
  const userId = world.ownerOf(credential);
  const pass = world.passFor(bearer);
  return {
    query,
    fields,
    body,
    userId,
    ipAddress: ipAddressOf(request),
    pass,
    sessionIn: (club) => new Session(world, userId, club, undefined, credential, pass),
    language: headers['accept-language']?.startsWith('es') ? 'es' : 'en',
    subpath: found.subpath,
  };
}

/**
 * Returns the sender’s IP address. It is the last one in the header, because the proxy in front of the server adds it
 * there. The sender could have made up the earlier ones.
 */
function ipAddressOf({ headers, socket }: IncomingMessage): string {
  const forwardedFor = String(headers['x-forwarded-for'] ?? '');
  const lastEntry = forwardedFor.split(',').at(-1)?.trim();
  return lastEntry || (socket.remoteAddress ?? '');
}

async function runPathHandler(
  response: ServerResponse,
  path: string,
  handler: PathHandler,
  { accept, range, 'accept-encoding': encodings }: IncomingHttpHeaders,
  request: PathRequest,
) {
  try {
    const result = await handler(request);
    if (result instanceof FileResponse) {
      sendFile(response, compressIfUseful(result, encodings), range);
    } else if (result instanceof Redirect) {
      response.writeHead(301, { location: result.address, 'cache-control': 'no-store' }).end();
    } else if (typeof result === 'string') {
      sendResponse(response, 200, 'text/plain', result);
    } else {
      sendResponse(response, 200, 'application/json', JSON.stringify(result ?? {}));
    }
  } catch (error) {
    const isExternalPage = path.startsWith('/outside/') && !!accept?.includes('text/html');
    if (error instanceof Refusal && isExternalPage) {
      const { title, text } = invalidLinkTexts[request.language];
      const page = createExternalServicePage(title, text, '', request.language);
      sendResponse(response, 404, 'text/html', page);
    } else {
      sendError(response, path, error);
    }
  }
}

/** What people read if they open an old link to a bank or another provider. */
const invalidLinkTexts = {
  en: {
    title: 'This link no longer works',
    text: 'Please open Brivel and start again from there. If somebody sent you this link, ask them for a new one.',
  },
  es: {
    title: 'Este enlace ya no funciona',
    text: 'Abre Brivel y empieza de nuevo desde allí. Si alguien te envió este enlace, pídele uno nuevo.',
  },
};

function sendError(response: ServerResponse, path: string, error: unknown): void {
  if (error instanceof StatusRefusal) {
    sendResponse(response, error.status, 'text/plain', error.message);
  } else if (error instanceof Refusal) {
    // The app expects the word "error" from an action, and the status 404 for a missing picture.
    const isAction = path.includes('.do');
    sendResponse(response, isAction ? 200 : 404, 'text/plain', 'error');
  } else {
    console.error(error);
    sendResponse(response, 500, 'text/plain', 'error');
  }
}

/**
 * Finds the handler for an exact path, or for the folder that contains it. Some paths include a query, such as
 * "…/?forward=json". Without this query, the same address belongs to a page of the app.
 */
function findPathHandler(
  handlers: Map<string, PathHandler>,
  requestedPath: string,
  query: URLSearchParams,
): FoundHandler | undefined {
  const exactHandler = handlers.get(requestedPath);
  if (exactHandler) return { handler: exactHandler, subpath: '' };

  for (const [pathAndCondition, handler] of handlers) {
    const [path = '', condition = ''] = pathAndCondition.split('?');
    const [parameter = '', value] = condition.split('=');
    const hasOtherQuery = !!condition && query.get(parameter) !== value;
    if (hasOtherQuery) continue;

    const isFolder = path.endsWith('/');
    if (isFolder && requestedPath.startsWith(path)) {
      return { handler, subpath: decodeURIComponent(requestedPath.slice(path.length)) };
    }
  }
  return undefined;
}

/**
 * Returns the fields of a form or JSON body, or undefined if there are too many or if one is too long. Anybody can send
 * a body, so reading it must need little time and memory.
 */
function parseFields(
  contentType: string,
  body: Buffer,
  maxLength: MaxLengthOf,
): Record<string, string> | undefined {
  if (contentType.startsWith('application/x-www-form-urlencoded')) return parseForm(body, maxLength);

  // A larger body is a file, and the path’s handler reads it itself.
  const isSmallJson = contentType.startsWith('application/json') && body.length <= MAX_REQUEST_BYTES;
  if (!isSmallJson) return {};

  // Handlers read records within the JSON with the `parseForm` of `shapes.ts`, which checks their types.
  const entries = Object.entries(parseJsonRecord(body.toString()) ?? {});
  const plainValues = entries.filter(([, value]) => typeof value !== 'object');
  return Object.fromEntries(plainValues.map(([name, value]) => [name, String(value)]));
}

function parseForm(body: Buffer, maxLength: MaxLengthOf): Record<string, string> | undefined {
  const parts = splitFields(body, '&');
  if (!parts) return undefined;

  const fields: [string, string][] = [];
  for (const part of parts) {
    if (!part.length) continue;
    const field = decodeField(part, maxLength);
    if (!field) return undefined;
    fields.push(field);
  }
  return Object.fromEntries(fields);
}

/** A character can have three bytes, and a form can write each of them as "%" with two digits. */
const MAX_ENCODED_CHARACTER_BYTES = 9;

/** Returns the name and text of a form field. Returns undefined without decoding them if they are too long. */
function decodeField(part: Buffer, maxLength: MaxLengthOf): [string, string] | undefined {
  const nameEnd = part.indexOf('=');
  const encodedName = nameEnd < 0 ? part : part.subarray(0, nameEnd);
  if (encodedName.length > MAX_FIELD_NAME_LENGTH * MAX_ENCODED_CHARACTER_BYTES) return undefined;

  const name = decodeFormText(encodedName);
  if (nameEnd < 0) return [name, ''];

  const encodedText = part.subarray(nameEnd + 1);
  if (encodedText.length > maxLength(name) * MAX_ENCODED_CHARACTER_BYTES) return undefined;

  return [name, decodeFormText(encodedText)];
}

const PERCENT_SIGN = 37;
const PLUS_SIGN = 43;
const SPACE = 32;
/** The value of each byte as a hexadecimal digit, or -1 if it is none. */
const hexDigitValues = Int8Array.from({ length: 256 }, (_, code) =>
  '0123456789abcdef'.indexOf(String.fromCharCode(code).toLowerCase()),
);

/**
 * Decodes a form field as `URLSearchParams` does, but with little memory. `URLSearchParams` would need gigabytes for a
 * long text with many "+".
 */
function decodeFormText(encoded: Buffer): string {
  const decoded = Buffer.allocUnsafe(encoded.length);
  let length = 0;
  for (let index = 0; index < encoded.length; index++) {
    const byte = encoded[index]!;
    const escapedByte = byte === PERCENT_SIGN ? readEscapedByte(encoded, index) : undefined;
    if (escapedByte !== undefined) {
      decoded[length] = escapedByte;
      // Skip the two digits.
      index += 2;
    } else {
      decoded[length] = byte === PLUS_SIGN ? SPACE : byte;
    }
    length++;
  }
  return decoded.toString('utf8', 0, length);
}

/** Reads the two hexadecimal digits after a "%". Returns undefined if they aren’t there. */
function readEscapedByte(encoded: Buffer, percentIndex: number): number | undefined {
  if (percentIndex + 2 >= encoded.length) return undefined;

  const high = hexDigitValues[encoded[percentIndex + 1]!]!;
  const low = hexDigitValues[encoded[percentIndex + 2]!]!;
  return high >= 0 && low >= 0 ? high * 16 + low : undefined;
}

/** Reads the body of a request. Returns undefined if it is too large. */
async function readBody(request: IncomingMessage, maxBytes: number): Promise<Buffer | undefined> {
  const parts: Buffer[] = [];
  let size = 0;
  for await (const part of request) {
    size += part.length;
    if (size > maxBytes) return undefined;
    parts.push(part);
  }
  return Buffer.concat(parts);
}

const MIN_COMPRESSED_BYTES = 1000;

/** Compresses long texts, to about a quarter of their size. */
function compressIfUseful(file: FileResponse, encodings: string | string[] = ''): FileResponse {
  const { type, content, headers, status } = file;
  const isText = /^text\/|json$|xml$/.test(type);
  const isLong = content.length >= MIN_COMPRESSED_BYTES;
  if (!encodings.includes('br') || !isText || !isLong) return file;

  const compressed = brotliCompressSync(content, { params: { [constants.BROTLI_PARAM_QUALITY]: 5 } });
  return new FileResponse(type, compressed, { ...headers, 'content-encoding': 'br' }, status);
}

/** Sends a file, or the part of it that the browser has requested in the header `range`. */
function sendFile(response: ServerResponse, { type, content, headers, status }: FileResponse, range = '') {
  const bytes = typeof content === 'string' ? Buffer.from(content) : content;
  const fileHeaders = { 'accept-ranges': 'bytes', 'access-control-allow-origin': '*', ...headers };
  const [, from = '', to = ''] = /^bytes=(\d*)-(\d*)$/.exec(range) ?? [];
  const hasRange = from || to;
  if (!hasRange) {
    sendResponse(response, status, type, bytes, fileHeaders);
    return;
  }

  const lastIndex = bytes.length - 1;
  // "bytes=-500" stands for the last 500 bytes.
  const start = from ? Number(from) : Math.max(0, bytes.length - Number(to));
  const end = from && to ? Math.min(Number(to), lastIndex) : lastIndex;
  if (start > end) {
    sendResponse(response, 416, 'text/plain', '', { 'content-range': `bytes */${bytes.length}` });
    return;
  }

  const contentRange = `bytes ${start}-${end}/${bytes.length}`;
  const part = bytes.subarray(start, end + 1);
  sendResponse(response, 206, type, part, { ...fileHeaders, 'content-range': contentRange });
}

const PAGE_POLICY =
  "default-src 'self'; img-src 'self' data:; require-trusted-types-for 'script'; trusted-types";
/**
 * Uploaded files may contain scripts. This policy stops them if somebody opens the file in the browser. PDFs have no
 * policy, because Safari would show an empty page. Browsers never let the scripts in a PDF read the website’s data.
 */
const FILE_POLICY = "default-src 'none'; style-src 'unsafe-inline'; media-src 'self'; sandbox";

function sendResponse(
  response: ServerResponse,
  status: number,
  type: string,
  content: string | Buffer,
  headers: Record<string, string> = {},
) {
  const isText = type.startsWith('text/') || type.endsWith('json');
  const isPictureOrVideo = /^(image|video)\//.test(type);
  if (type !== 'application/pdf') {
    response.setHeader('content-security-policy', type === 'text/html' ? PAGE_POLICY : FILE_POLICY);
  }
  response.writeHead(status, {
    'content-length': Buffer.byteLength(content),
    'content-type': isText ? `${type}; charset=utf-8` : type,
    'x-content-type-options': 'nosniff',
    'cache-control': isPictureOrVideo ? 'max-age=3600' : 'no-store',
    ...headers,
  });
  response.end(content);
}
