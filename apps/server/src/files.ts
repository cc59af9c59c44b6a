import { externalHosts } from '@common/external-hosts';
import { existsSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import sirv from 'sirv';

/**
 * Serves the club app, and the check-in app under "/kestro/". A watch build has only the club app, which contains the
 * check-in pages, too.
 */
export function createAppFileHandler(watch: boolean) {
  const sendClubAppFile = createFileHandler('brivelII', watch);
  const sendCheckInFile = createFileHandler('Kestro', watch);
  return (request: IncomingMessage, response: ServerResponse) => {
    endIfFileDisappears(response);
    const [, checkInPath] = /^\/kestro(\/.*|\?.*|)$/.exec(request.url ?? '') ?? [];
    const isForCheckIn = checkInPath !== undefined && !watch;
    if (!isForCheckIn) return sendClubAppFile(request, response);

    request.url = checkInPath.startsWith('/') ? checkInPath : `/${checkInPath}`;
    return sendCheckInFile(request, response);
  };
}

/** While the app is being built again, a file may disappear before it is sent. Then the browser gets no reply. */
function endIfFileDisappears(response: ServerResponse): void {
  response.once('pipe', (file) => {
    file.once('error', () => response.destroy());
  });
}

/**
 * The functions that send files, by folder. Creating one takes long, because it reads thousands of file names. So all
 * servers in one process share them, for example in tests.
 */
const fileHandlers = new Map<string, ReturnType<typeof sirv>>();

/** Returns a function that sends the files of a built app. */
function createFileHandler(appName: string, watch: boolean) {
  const folder = `dist/${watch ? 'watch/' : ''}${appName}`;
  const existingHandler = fileHandlers.get(folder);
  if (existingHandler) return existingHandler;

  // Normally, `sirv` reads the list of files only once, when the server starts. With `dev`, it looks for each file when
  // it is requested, and so also finds files that are built later.
  const dev = watch || !existsSync(folder);
  const policy = contentPolicy(watch);
  const notBuiltMessage = `${appName} is not built yet: npm ${watch ? 'run watch' : 'start'}`;
  const fileHandler = sirv(folder, {
    single: true,
    dev,
    etag: true,
    brotli: true,
    gzip: true,
    setHeaders: (response, path) => {
      // The clubs’ own websites show widgets of the app in frames.
      const isWidget = response.req.url?.startsWith('/widgets/');
      const frameAncestors = isWidget ? '*' : "'self'";
      response.setHeader('content-security-policy', `${policy}; frame-ancestors ${frameAncestors}`);
      response.setHeader('x-content-type-options', 'nosniff');
      response.setHeader('referrer-policy', 'same-origin');
      // Most built files have a name that changes with their content, so browsers may keep them for ever.
      const hasHashInName = !watch && /-[A-Za-z0-9]{8}\.\w+$/.test(path);
      const caching = hasHashInName ? 'public, max-age=31536000, immutable' : 'no-cache';
      response.setHeader('cache-control', caching);
    },
    onNoMatch: (request, response) => {
      response.statusCode = 404;
      const isBuilt = existsSync(`${folder}/index.html`);
      response.end(isBuilt ? 'File not found' : notBuiltMessage);
    },
  });
  if (!dev) {
    fileHandlers.set(folder, fileHandler);
  }
  return fileHandler;
}

/** The Content Security Policy of the app: the places from which a page may load something. */
function contentPolicy(watch: boolean) {
  const allowedHostsFor = (use: Parameters<typeof externalHosts>[0]) =>
    externalHosts(use)
      .map((host) => ` ${host}`)
      .join('');
  return [
    "default-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    `img-src 'self' data: blob:${allowedHostsFor('images')}`,
    `media-src 'self' blob:${allowedHostsFor('videos')}`,
    `connect-src 'self' blob:${allowedHostsFor('requests')}`,
    `frame-src 'self'${allowedHostsFor('frames')}`,
    "worker-src 'self' blob:",
    "base-uri 'self'",
    `form-action 'self'${allowedHostsFor('forms')}`,
    `script-src 'self' 'wasm-unsafe-eval'${allowedHostsFor('scripts')}${watch ? " 'unsafe-eval'" : ''}`,
    "require-trusted-types-for 'script'",
    `trusted-types angular angular#bundler angular#unsafe-bypass dompurify ahead default${watch ? ' angular#unsafe-jit' : ''}`,
  ].join('; ');
}
