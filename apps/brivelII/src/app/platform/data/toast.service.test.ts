/*
 * Checks when `ToastService` opens, skips or replaces a message, and where it puts the toast in
 * the page. A fake `ToastController` counts the toasts that are created, and a fake
 * `LanguageService` returns each key unchanged, so that messages can be compared as they were
 * passed.
 */
import { TestBed } from '@angular/core/testing';
import { ToastController } from '@ionic/angular/toast-controller';
import { afterEach, expect, it, vi } from 'vitest';
import { LanguageService } from './language.service';
import { ResolutionService } from './resolution.service';
import { ToastService } from './toast.service';

afterEach(() => vi.useRealTimers());

it('shows the same error only once at a time, and shows it again after another attempt', async () => {
  // The service measures repetitions with `Date.now()`, which stands still under fake timers until
  // the test moves it.
  vi.useFakeTimers();
  const dismiss = vi.fn();
  const create = vi.fn().mockResolvedValue({ present: async () => undefined, dismiss });
  TestBed.configureTestingModule({
    providers: [
      { provide: ToastController, useValue: { create } },
      { provide: ResolutionService, useValue: {} },
      {
        provide: LanguageService,
        useValue: { text: (key = '') => key, loadAllTexts: async () => undefined },
      },
    ],
  });
  const toasts = TestBed.inject(ToastService);
  // All three calls run up to their first `await` before any toast exists. The second finds its
  // own text 0 ms after the first and stops, while the third has another text and goes on.
  await Promise.all(['Not today', 'Not today', 'Nor tomorrow'].map((text) => toasts.presentToast(text)));
  expect(create.mock.calls.map(([{ message }]) => message)).toEqual(['Not today', 'Nor tomorrow']);
  // 1500 ms is longer than the repetition period of 1000 ms, so the same text counts as a new
  // message again.
  await vi.advanceTimersByTimeAsync(1500);
  await toasts.presentToast('Nor tomorrow');
  expect(create).toHaveBeenCalledTimes(3);
  // The new toast has replaced the previous one.
  expect(dismiss).toHaveBeenCalledTimes(1);
});

it('inserts toasts before an open dialog, so that Escape still closes the dialog', async () => {
  document.body.innerHTML = '<ion-modal></ion-modal>';
  // Appends the toast after the modal, so the modal can only end up last if the service moves the
  // toast.
  const create = vi.fn(async () => {
    const toast = Object.assign(document.createElement('ion-toast'), { present: async () => undefined });
    document.body.append(toast);
    return toast;
  });
  TestBed.configureTestingModule({
    providers: [
      { provide: ToastController, useValue: { create } },
      { provide: ResolutionService, useValue: {} },
      {
        provide: LanguageService,
        useValue: { text: (key = '') => key, loadAllTexts: async () => undefined },
      },
    ],
  });
  await TestBed.inject(ToastService).presentToast('Saved');
  expect(document.body.lastElementChild?.localName).toBe('ion-modal');
});

it('doesn’t open a message that was dismissed while toasts were still loading', async () => {
  const toast = { present: async () => undefined, onDidDismiss: async () => undefined };
  const create = vi.fn().mockResolvedValue(toast);
  TestBed.configureTestingModule({
    providers: [
      { provide: ToastController, useValue: { create } },
      { provide: ResolutionService, useValue: {} },
      {
        provide: LanguageService,
        useValue: { text: (key = '') => key, loadAllTexts: async () => undefined },
      },
    ],
  });
  const toasts = TestBed.inject(ToastService);
  // Not awaited, so that `dismiss()` runs while the message is still being prepared. The request
  // is already registered by then, because that happens before the first `await`.
  const outdatedMessage = toasts.presentError('busy', 'The server is busy');
  await toasts.dismiss('busy');
  await outdatedMessage;
  expect(create).not.toHaveBeenCalled();
  // The same id gets a new request, so the earlier dismissal doesn't block it.
  await toasts.presentError('busy', 'The server is busy again');
  expect(create).toHaveBeenCalledTimes(1);
});
