import type { HttpInterceptorFn } from '@angular/common/http';
import { inject, Service } from '@angular/core';
import { Environment } from '@common/environment';
import { BehaviorSubject, distinctUntilChanged, finalize, map, Observable, TimeoutError } from 'rxjs';
import { EndpointHostsService } from './endpoint-hosts.service';

/** The usual timeout in milliseconds. */
export const defaultTimeout = 40_000;
const SHORT_TIMEOUT_MS = 20_000;
const PATHS_WITH_SHORT_TIMEOUT = ['brivel/Kestro/Data.do', 'brivel/RegisterMobile.do'];
/** The service that renders graphics and videos needs more time. */
const RENDER_TIMEOUT_MS = 90_000;

/** Cancels requests that take too long. A caller can set the limit in milliseconds with the header "timeout". */
export const httpTimeoutInterceptor: HttpInterceptorFn = (request, next) => {
  const requestedTimeout = Number(request.headers.get('timeout'));
  const timeout = timeoutFor(request.url, requestedTimeout);
  return new Observable((subscriber) => {
    const timer = setTimeout(() => subscriber.error(new TimeoutError()), timeout);
    subscriber.add(() => clearTimeout(timer));
    subscriber.add(next(request).subscribe(subscriber));
  });
};

function timeoutFor(url: string, requestedTimeout: number): number {
  const hasShortTimeout = PATHS_WITH_SHORT_TIMEOUT.some((path) => url.includes(path));
  if (hasShortTimeout) return SHORT_TIMEOUT_MS;

  const isForRenderService = pathOnHost(Environment.renderService.host, url) !== undefined;
  if (isForRenderService) return RENDER_TIMEOUT_MS;

  return requestedTimeout || defaultTimeout;
}

/** Redirects requests for the default server to the server of this deployment. */
export const urlRewriteInterceptor: HttpInterceptorFn = (request, next) => {
  const url = localSwitch(request.url, inject(EndpointHostsService));
  const isForOurServer = pathOnHost(Environment.webHost, request.url) !== undefined;
  if (isForOurServer) {
    // The server writes emails and text messages in this language. By default, the browser would send the device's
    // language.
    const setHeaders = { 'Accept-Language': document.documentElement.lang || 'en' };
    return next(request.clone({ url, setHeaders }));
  }
  return next(url === request.url ? request : request.clone({ url }));
};

/** Replaces the default server in a URL with the server of this deployment. */
export function localSwitch(url: string, hosts: EndpointHostsService): string {
  const webPath = pathOnHost(Environment.webHost, url);
  const isDevelopment = location.hostname === Environment.developmentHostName;
  if (webPath !== undefined && isDevelopment) {
    return `${location.protocol}//${location.hostname}${webPath}`;
  }

  const websocketHost = Environment.websocketHost.replace(/^ws/, 'http');
  const path = webPath ?? pathOnHost(websocketHost, url);
  if (path === undefined) return url;
  if (hosts.isTarnikApp()) return hosts.getTarnikHost() + path;
  if (hosts.isTestInstanceApp()) return hosts.getTestInstanceHost() + path;
  return url;
}

/** The part of a URL after the host, or undefined if the URL has another host. */
function pathOnHost(host: string, url: string): string | undefined {
  if (!host || !url.startsWith(host)) return undefined;

  const path = url.slice(host.length);
  // The host must end here: "https://club.example.org" begins with "https://club.example", but is another host.
  const isCompleteHost = /^([/?#]|$)/.test(path);
  return isCompleteHost ? path : undefined;
}

/** Counts the running requests. */
@Service()
export class HttpProgress {
  readonly inFlight = new BehaviorSubject(0);
  readonly running = this.inFlight.pipe(
    map((count) => count > 0),
    distinctUntilChanged(),
  );
}

export const httpProgressInterceptor: HttpInterceptorFn = (request, next) => {
  const { inFlight } = inject(HttpProgress);
  inFlight.next(inFlight.value + 1);
  return next(request).pipe(finalize(() => inFlight.next(inFlight.value - 1)));
};
