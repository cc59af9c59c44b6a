/*
 * Tests the helpers with Angular's HTTP testing controller in place of the server and a stubbed
 * `fetch` for the video files. The last test follows the fallback: the request for an address
 * fails, and then the possible files are judged by their size.
 */
import { HttpTestingController, provideHttpClientTesting } from '@angular/common/http/testing';
import { TestBed } from '@angular/core/testing';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { VimblyBuilderUtilsService } from './vimbly-builder-utils.service';

let utils: VimblyBuilderUtilsService;
let http: HttpTestingController;

beforeEach(() => {
  TestBed.configureTestingModule({ providers: [provideHttpClientTesting()] });
  utils = TestBed.inject(VimblyBuilderUtilsService);
  http = TestBed.inject(HttpTestingController);
});
// Puts the real `fetch` back, so that the stub doesn't reach other tests.
afterEach(() => vi.unstubAllGlobals());

// The comparison is case-sensitive, so "captain" isn't recognised, and a missing role counts as an
// empty one.
it.each([
  ['Captain', true],
  ['Club Captain', true],
  ['Vice-Captain', false],
  ['captain', false],
  [undefined, false],
])('recognises %s as captain: %s', (roleInTeam, answer) => {
  expect(utils.isCaptain({ roleInTeam })).toBe(answer);
});

it('puts everything from the first bracket on in light letters', () => {
  expect(utils.styleSplitIfExtras('Haddad (GK) (C)')).toBe('Haddad [weight 300](GK) (C)[/weight]');
  expect(utils.styleSplitIfExtras('Haddad')).toBe('Haddad');
});

it('finds the video of a drill that has no address in the library', async () => {
  // With 900 bytes, the first file is below the limit of 1000 and is passed over. The second has
  // 5000, so its address is the result.
  const sizes: Record<string, number> = { '/mp4/master/': 900, '/mp4/': 5000 };
  vi.stubGlobal('fetch', async (address: string) => {
    const [path = ''] = /\/mp4\/(master\/)?/.exec(address) ?? [];
    return { ok: true, arrayBuffer: async () => new ArrayBuffer(sizes[path] ?? 0) };
  });
  const drill = { oldPracticeCode: 'a&b', baseDir: '/drills/7', fileName: 'passing', fileType: 'VMP4' };
  // Not awaited yet, because the promise settles only after the request has been answered below.
  const found = utils.getUrl({ drill });
  const asked = http.expectOne(({ url }) => url.includes('GetEmbedableTempUrl'));
  // The "&" of the code must be encoded, or it would start a new parameter. As there is a code,
  // `cpId` stays empty.
  expect(asked.request.url).toContain('opc=a%26b&cpId=&em=15&optimisedVersions=true');
  asked.error(new ProgressEvent('error'));
  expect(await found).toMatch('/drills/7/mp4/passing.mp4');
});
