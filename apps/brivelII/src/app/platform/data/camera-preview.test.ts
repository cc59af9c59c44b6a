/*
 * Tests how a camera start ends if the page is left early or access fails. A fake `navigator` lets
 * each test decide when and how `getUserMedia` answers.
 */
import { TestBed } from '@angular/core/testing';
import { afterEach, expect, it, vi } from 'vitest';
import { CameraPreviewService } from './camera-preview.service';

const camera = (answer: () => Promise<unknown>) =>
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia: answer } });
const video = () => ({ play: async () => undefined }) as HTMLVideoElement;

afterEach(() => vi.unstubAllGlobals());

it('turns the camera off if the person left the page before they allowed it', async () => {
  const track = Object.assign(new EventTarget(), { stop: vi.fn() });
  let allow: (stream: unknown) => void = () => undefined;
  camera(() => new Promise((answer) => (allow = answer)));
  const service = TestBed.inject(CameraPreviewService);
  // `start` runs as far as the pending request before it returns, so `allow` is already the
  // promise's resolver. `stop` then raises the start number from 1 to 2, which makes the late
  // stream outdated.
  const started = service.start(video());
  service.stop();
  allow({ getTracks: () => [track] });
  expect(await started).not.toBe('on');
  expect(track.stop).toHaveBeenCalled();
  expect(service.startRecordVideo()).toBe(false);
});

// `NotFoundError` has no entry in the service's table, so it falls back to "none".
it.each([
  ['NotAllowedError', 'refused'],
  ['NotReadableError', 'busy'],
  ['NotFoundError', 'none'],
])('after the error %s, reports the camera as "%s"', async (name, state) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  camera(async () => Promise.reject(new DOMException('', name)));
  expect(await TestBed.inject(CameraPreviewService).start(video())).toBe(state);
});
