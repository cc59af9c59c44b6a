import { externalHosts } from '@common/external-hosts';
import { existsSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import sirv from 'sirv';

/**
 * Serves the club app, and the check-in app under "/kestro/". A watch build has only the club app, which contains the
 * check-in pages, too.
 */
export function builtFiles(watch: boolean) {
  const club = createFileHandler('brivelII', watch);
  const checkIn = createFileHandler('Kestro', watch);
  return (request: IncomingMessage, response: ServerResponse) => {
    // While the app is being built again, a file may disappear before it is sent.
    response.once('pipe', (file) => file.once('error', () => response.destroy()));
    const [, rest] = /^\/kestro(\/.*|\?.*|)$/.exec(request.url ?? '') ?? [];
    if (rest === undefined || watch) return club(request, response);
    request.url = rest.startsWith('/') ? rest : `/${rest}`;
    return checkIn(request, response);
  };
}

/**
 * The file handlers by folder. Each journey starts a server, and reading thousands of file names again would double
 * that time.
 */
const fileHandlers = new Map<string, ReturnType<typeof sirv>>();

function createFileHandler(name: string, watch: boolean) {
  const folder = `dist/${watch ? 'watch/' : ''}${name}`;
  const known = fileHandlers.get(folder);
  if (known) return known;

  // Without `dev`, `sirv` reads the list of files only once, now.
  const dev = watch || !existsSync(folder);
  const policy = contentPolicy(watch);
  const notBuilt = `${name} is not built yet: npm ${watch ? 'run watch' : 'start'}`;
  const files = sirv(folder, {
    single: true,
    dev,
    etag: true,
    brotli: true,
    gzip: true,
    setHeaders: (response, path) => {
      // The clubs’ own websites show widgets of the app in frames.
      const isWidget = response.req.url?.startsWith('/widgets/');
      const framedBy = `frame-ancestors ${isWidget ? '*' : "'self'"}`;
      response.setHeader('content-security-policy', `${policy}; ${framedBy}`);
      response.setHeader('x-content-type-options', 'nosniff');
      response.setHeader('referrer-policy', 'same-origin');
      // The name of a built file changes with its content, so browsers may keep the file. They have to check the page
      // itself each time.
      const named = !watch && /-[A-Za-z0-9]{8}\.\w+$/.test(path);
      response.setHeader('cache-control', named ? 'public, max-age=31536000, immutable' : 'no-cache');
    },
    onNoMatch: (request, response) => {
      response.statusCode = 404;
      response.end(existsSync(`${folder}/index.html`) ? 'File not found' : notBuilt);
    },
  });
  if (!dev) {
    fileHandlers.set(folder, files);
  }
  return files;
}

function contentPolicy(watch: boolean) {
  const outside = (use: Parameters<typeof externalHosts>[0]) =>
    externalHosts(use)
      .map((host) => ` ${host}`)
      .join('');
  return [
    "default-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    `img-src 'self' data: blob:${outside('images')}`,
    `media-src 'self' blob:${outside('videos')}`,
    `connect-src 'self' blob:${outside('requests')}`,
    `frame-src 'self'${outside('frames')}`,
    "worker-src 'self' blob:",
    "base-uri 'self'",
    `form-action 'self'${outside('forms')}`,
    `script-src 'self' 'wasm-unsafe-eval'${outside('scripts')}${watch ? " 'unsafe-eval'" : ''}`,
    "require-trusted-types-for 'script'",
    `trusted-types angular angular#bundler angular#unsafe-bypass dompurify ahead default${watch ? ' angular#unsafe-jit' : ''}`,
  ].join('; ');
}
