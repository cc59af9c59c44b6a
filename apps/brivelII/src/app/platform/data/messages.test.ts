/*
 * Checks which options toasts, alerts and the message about a recovery hand to Ionic, without
 * drawing anything. One fake controller replaces both of Ionic's and records the options in
 * `shown`, where the tests read them. The screen width comes from the shared `resolution` object.
 */
import { TestBed } from '@angular/core/testing';
import { AlertController } from '@ionic/angular/alert-controller';
import { ToastController } from '@ionic/angular/toast-controller';
import { provideTranslateService } from '@ngx-translate/core';
import { beforeEach, expect, it, vi } from 'vitest';
import { AlertsService } from './alerts.service';
import { markup } from './markup';
import { RecoveryConflictService } from './recovery-conflict.service';
import { ResolutionService } from './resolution.service';
import { ToastService } from './toast.service';

const shown: Record<string, unknown>[] = [];
/**
 * Each step resolves at once, so no test waits for an animation or for a person to close
 * something.
 */
const overlay = { present: async () => {}, dismiss: vi.fn(async () => true), onDidDismiss: async () => ({}) };
const controller = {
  create: async (options: Record<string, unknown>) => {
    shown.push(options);
    return overlay;
  },
};
const resolution = { isMobileResolution: true };

beforeEach(() => {
  // Empties the same array that the controller writes to, so that `shown[0]` is the first overlay
  // of the current test.
  shown.length = 0;
  TestBed.configureTestingModule({
    providers: [
      provideTranslateService(),
      { provide: ToastController, useValue: controller },
      { provide: AlertController, useValue: controller },
      { provide: ResolutionService, useValue: resolution },
    ],
  });
});

it('escapes HTML in names, but not the app’s own', async () => {
  await TestBed.inject(ToastService).presentToast('Jo <b>wins</b> & stays');
  // `markup` keeps the tags of its template and escapes only the inserted value, while a plain
  // string is escaped as a whole.
  await TestBed.inject(AlertsService).presentAlertConfirm('Send?', markup`To <strong>${'<Jo>'}</strong>`);

  expect(shown[0]?.['message']).toBe('Jo &lt;b&gt;wins&lt;/b&gt; &amp; stays');
  expect(shown[1]?.['message']).toMatchObject({ value: 'To <strong>&lt;Jo&gt;</strong>' });
});

// A duration that is missing or 0 becomes 2000 ms, unless `keepOpen` is set: then it stays
// undefined. A duration of 900 applies even with `keepOpen`.
it.each([
  { wide: false, duration: undefined, keepOpen: true, position: 'top', closes: undefined },
  { wide: true, duration: undefined, keepOpen: false, position: 'bottom', closes: 2000 },
  { wide: true, duration: 0, keepOpen: false, position: 'bottom', closes: 2000 },
  { wide: true, duration: 900, keepOpen: true, position: 'bottom', closes: 900 },
])(
  'shows a toast in the right place for the right time: %j',
  async ({ wide, duration, keepOpen, position, closes }) => {
    resolution.isMobileResolution = !wide;
    await TestBed.inject(ToastService).presentToastWithOptions('Hi', '', undefined, duration, keepOpen);
    expect(shown[0]).toMatchObject({ position, duration: closes, translucent: true });
  },
);

it('shows the message about a recovery at most once in five seconds', async () => {
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockReturnValue();
  const conflicts = TestBed.inject(RecoveryConflictService);
  const reply = { responseBody: 'recovering' };

  // With `true` as its second argument, a report shows nothing.
  await conflicts.wsReport(reply, true);
  expect(shown).toHaveLength(0);
  // The three reports start together, so the limit must already hold while the first message is
  // still being created.
  await Promise.all([conflicts.wsReport(reply), conflicts.wsReport(reply), conflicts.wsReport(reply)]);
  expect(shown).toHaveLength(1);

  await vi.advanceTimersByTimeAsync(5000);
  expect(overlay.dismiss).toHaveBeenCalled();
  await conflicts.wsReport(reply);
  expect(shown).toHaveLength(2);
});
