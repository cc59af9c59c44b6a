/*
 * Follows a web link through openUrl with a mocked window.open and a fake runInTap, which runs the
 * action twice, like two taps.
 */
import { TestBed } from '@angular/core/testing';
import { expect, it, vi } from 'vitest';
import { AlertsService } from './alerts.service';
import { SafariViewControllerService } from './safari-view-controller.service';

it('asks for another tap if the browser blocks a window, which gets no access to this one', async () => {
  const newWindow = { opener: window, sessionStorage: { clear: vi.fn() } };
  // The first call returns null, which the service turns into a NotAllowedError, and the second
  // returns the fake window.
  const open = vi.spyOn(window, 'open').mockReturnValueOnce(null);
  open.mockReturnValueOnce(newWindow as unknown as Window);
  const runInTap = vi.fn(async (_header, _message, _button, action: () => Promise<void>) => {
    await expect(action()).rejects.toMatchObject({ name: 'NotAllowedError' });
    await action();
  });
  TestBed.configureTestingModule({ providers: [{ provide: AlertsService, useValue: { runInTap } }] });

  await TestBed.inject(SafariViewControllerService).openUrl('https://example.org/league');
  // The second argument is the host alone, so the path /league is left out.
  expect(runInTap.mock.calls[0]?.[1]).toBe('example.org');
  expect(newWindow.opener).toBeNull();
  expect(newWindow.sessionStorage.clear).toHaveBeenCalled();
});
