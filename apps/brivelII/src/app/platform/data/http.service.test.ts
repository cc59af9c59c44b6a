/*
 * Tests how requests are limited in time, counted, redirected and encoded. The timeout cases send
 * requests through the real interceptors to a simulated server, with fake timers in place of
 * waiting. The redirect test calls `localSwitch` directly, and the last test goes through
 * `HttpService` to see the bodies that leave and the error that comes back.
 */
import { HttpClient, provideHttpClient, withInterceptors } from '@angular/common/http';
import { HttpTestingController, provideHttpClientTesting } from '@angular/common/http/testing';
import { TestBed } from '@angular/core/testing';
import { Environment } from '@common/environment';
import { firstValueFrom } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { EndpointHostsService } from './endpoint-hosts.service';
import {
  HttpProgress,
  httpProgressInterceptor,
  httpTimeoutInterceptor,
  localSwitch,
} from './http-interceptors';
import { HttpService } from './http.service';

/**
 * The timeout interceptor is the outer one. When its time is up, it unsubscribes from the inner
 * one, whose `finalize` then lowers the count of running requests.
 */
function setUp() {
  const interceptors = withInterceptors([httpTimeoutInterceptor, httpProgressInterceptor]);
  TestBed.configureTestingModule({
    providers: [provideHttpClient(interceptors), provideHttpClientTesting()],
  });
  return { service: TestBed.inject(HttpService), far: TestBed.inject(HttpTestingController) };
}

// The limits of special paths and of the render service win over the header: 60000 still gives 20
// seconds, and 5000 gives 90. Elsewhere the header counts, so 3000 gives 3 seconds, and without
// one the default of 40 applies.
it.each([
  ['/brivel/RegisterMobile.do?dec=none', '60000', 20],
  [`${Environment.renderService.host}/v1/renders`, '5000', 90],
  ['https://api.creatomate.com.example.org/', '', 40],
  ['/brivel/WriteWebsiteJSON.do?dec=none', '', 40],
  ['/brivel/WriteWebsiteJSON.do?dec=none', '3000', 3],
])(
  'cancels a request to %s with the timeout header "%s" after %i seconds',
  async (address, timeout, seconds) => {
    // The clock has to be fake before the request starts, because the interceptor sets its timer
    // on subscription.
    vi.useFakeTimers();
    setUp();
    const failed = vi.fn();
    const headers: Record<string, string> = timeout ? { timeout } : {};
    TestBed.inject(HttpClient).get(address, { headers }).subscribe({ error: failed });
    expect(TestBed.inject(HttpProgress).inFlight.value).toBe(1);
    // One millisecond before the limit, for example at 19,999 of 20,000, the request must still be
    // running.
    vi.advanceTimersByTime(seconds * 1000 - 1);
    expect(failed).not.toHaveBeenCalled();
    vi.advanceTimersByTime(1);
    expect(failed).toHaveBeenCalled();
    expect(TestBed.inject(HttpProgress).inFlight.value).toBe(0);
  },
);

it('redirects only requests for the default server to the server of a deployment', () => {
  vi.spyOn(Environment, 'webHost', 'get').mockReturnValue('https://web.test');
  const hosts = new EndpointHostsService();
  // Replacing `ws` also turns `wss` into `https`, as `localSwitch` does before it compares hosts.
  const page = `${Environment.websocketHost.replace('ws', 'http')}/brivel/gms/league.jsp?id=3`;
  expect(localSwitch(page, hosts)).toBe(page);
  vi.spyOn(hosts, 'isTarnikApp').mockReturnValue(true);
  expect(localSwitch(page, hosts)).toBe(`${Environment.tarnikHost}/brivel/gms/league.jsp?id=3`);
  // After the host, the rest is `.example.org/`. It doesn't start with a slash, `?` or `#`, so
  // this is another host and the address stays.
  expect(localSwitch('https://web.test.example.org/', hosts)).toBe('https://web.test.example.org/');
  expect(localSwitch('/assets/a.json', hosts)).toBe('/assets/a.json');
});

it('escapes typed text once, and rejects with the body of a failed response', async () => {
  const { service, far } = setUp();
  const address = 'brivel/Login/SendOneTimeLogin.do?dec=none';
  service.brivelPostEscape(address, { email: 'a+b@x.org', name: 'Ann & Bo' }).subscribe();
  service.brivelPost(address, { email: 'a%2Bb%40x.org' }).subscribe();
  const sent = far.match(`${location.origin}/${address}`);
  const bodies = sent.map(({ request }) => request.body);
  expect(bodies).toEqual(['email=a%2Bb%40x.org&name=Ann+%26+Bo', 'email=a%2Bb%40x.org']);
  // Unanswered requests would time out 40 seconds later, during other tests.
  for (const request of sent) {
    request.flush('');
  }

  // `firstValueFrom` subscribes at once, so the request is already waiting when the next line
  // answers it.
  const missing = firstValueFrom(service.absoluteGetText('/sites/menu.json'));
  far.expectOne(() => true).flush('HTTP ERROR 404', { status: 404, statusText: 'Not Found' });
  await expect(missing).rejects.toBe('HTTP ERROR 404');
});
