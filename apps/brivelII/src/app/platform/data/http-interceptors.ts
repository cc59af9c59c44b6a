import type { HttpInterceptorFn } from '@angular/common/http';
import { inject, Injectable } from '@angular/core';
import { Environment } from '@common/environment';
import { BehaviorSubject, distinctUntilChanged, finalize, map, Observable, TimeoutError } from 'rxjs';
import { EndpointHostsService } from './endpoint-hosts.service';

export const defaultTimeout = 40_000;

/** Cancels requests that take too long. A caller can set the limit in milliseconds with the header "timeout". */
export const httpTimeoutInterceptor: HttpInterceptorFn = (request, next) => {
  const limit = timeoutFor(request.url, Number(request.headers.get('timeout')));
  return new Observable((listener) => {
    const timer = setTimeout(() => listener.error(new TimeoutError()), limit);
    listener.add(() => clearTimeout(timer));
    listener.add(next(request).subscribe(listener));
  });
};

function timeoutFor(address: string, asked: number): number {
  if (['brivel/Kestro/Data.do', 'brivel/RegisterMobile.do'].some((path) => address.includes(path)))
    return 20_000;
  return pathOnHost(Environment.renderService.host, address) === undefined ? asked || defaultTimeout : 90_000;
}

/** Redirects requests for the default server to the server of this deployment. */
export const urlRewriteInterceptor: HttpInterceptorFn = (request, next) => {
  const url = localSwitch(request.url, inject(EndpointHostsService));
  const isOurs = pathOnHost(Environment.webHost, request.url) !== undefined;
  // The server writes emails and text messages in this language. By default, the browser would send the device's
  // language.
  const setHeaders = isOurs ? { 'Accept-Language': document.documentElement.lang || 'en' } : undefined;
  return next(url === request.url && !isOurs ? request : request.clone({ url, setHeaders }));
};

export function localSwitch(address: string, hosts: EndpointHostsService): string {
  const onWeb = pathOnHost(Environment.webHost, address);
  if (onWeb !== undefined && location.hostname === Environment.developmentHostName) {
    return `${location.protocol}//${location.hostname}${onWeb}`;
  }

  const path = onWeb ?? pathOnHost(Environment.websocketHost.replace(/^ws/, 'http'), address);
  if (path === undefined) return address;
  if (hosts.isTarnikApp()) return hosts.getTarnikHost() + path;
  return hosts.isTestInstanceApp() ? hosts.getTestInstanceHost() + path : address;
}

/** The part of an address after the host, or undefined if the address has another host. */
function pathOnHost(host: string, address: string): string | undefined {
  const path = host && address.startsWith(host) ? address.slice(host.length) : undefined;
  return path === undefined || /^([/?#]|$)/.test(path) ? path : undefined;
}

/** Counts the running requests. */
@Injectable({ providedIn: 'root' })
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
