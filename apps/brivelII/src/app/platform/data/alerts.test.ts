import { TestBed } from '@angular/core/testing';
import type { AlertButton, AlertOptions } from '@ionic/angular';
import { AlertController } from '@ionic/angular/alert-controller';
import { provideTranslateService } from '@ngx-translate/core';
import { beforeEach, expect, it, vi } from 'vitest';
import { AlertsService } from './alerts.service';

let shown: AlertOptions;
let answer: { role?: string; data?: { values?: unknown } };
/** What the person does while the alert is open. */
let whileOpen: () => unknown;

beforeEach(() => {
  whileOpen = () => undefined;
  vi.stubGlobal('matchMedia', () => ({ matches: false }));
  const create = async (options: AlertOptions) => {
    shown = options;
    return {
      present: async () => void whileOpen(),
      addEventListener: () => {},
      onDidDismiss: async () => answer,
    };
  };
  TestBed.configureTestingModule({
    providers: [provideTranslateService(), { provide: AlertController, useValue: { create } }],
  });
});

const buttons = () => shown.buttons as AlertButton[];

it('returns the chosen button, and undefined if the person cancels', async () => {
  const ask = () => {
    const ways = { keep: 'Keep it', send: 'Send it', lose: undefined };
    return TestBed.inject(AlertsService).ask('What now?', undefined, ways);
  };
  answer = { role: 'send' };
  expect(await ask()).toBe('send');
  expect(buttons().map(({ text }) => text)).toEqual(['Keep it', 'Send it', 'Cancel']);
  for (const role of ['cancel', 'backdrop', undefined]) {
    answer = { role };
    expect(await ask()).toBeUndefined();
  }
});

it('shows the cancel button in the place that the question gives it, or leaves it out', async () => {
  const alerts = TestBed.inject(AlertsService);
  for (const [ways, shownTexts] of [
    [{ send: 'Send it' }, ['Cancel', 'Send it']],
    [{ cancel: 'Not now', keep: 'Keep it', send: 'Send it' }, ['Not now', 'Keep it', 'Send it']],
    [{ cancel: '', keep: 'Keep it', send: 'Send it' }, ['Keep it', 'Send it']],
  ] as const) {
    answer = { role: 'cancel' };
    expect(await alerts.ask('What now?', undefined, ways)).toBeUndefined();
    expect(buttons().map(({ text }) => text)).toEqual(shownTexts);
  }
});

it('returns the values of the chosen options, and disables "Ok" until one is chosen', async () => {
  const alerts = TestBed.inject(AlertsService);
  const list = [
    { label: 'Nobody', value: undefined },
    { label: 'Home', value: { id: 0 } },
  ];
  answer = { role: 'confirm', data: { values: 1 } };
  expect(await alerts.choose('Who?', undefined, list)).toBe(list[1]?.value);
  const yes = buttons()[1];
  expect(yes?.htmlAttributes?.['disabled']).toBe(true);
  shown.inputs?.[0]?.handler?.({});
  expect(yes?.htmlAttributes?.['disabled']).toBe(false);

  answer = { role: 'confirm', data: { values: [0, 1] } };
  expect(await alerts.chooseSeveral('Who?', undefined, list)).toEqual(list.map(({ value }) => value));
  expect(buttons()[1]?.htmlAttributes?.['disabled']).toBe(false);
  answer = { role: 'confirm' };
  expect(await alerts.chooseSeveral('Who?', undefined, list)).toEqual([]);
  answer = { role: 'cancel', data: { values: [1] } };
  expect(await alerts.chooseSeveral('Who?', undefined, list)).toBeUndefined();
});

it('returns an empty text if nothing was typed, and undefined if the person cancels', async () => {
  const alerts = TestBed.inject(AlertsService);
  answer = { role: 'confirm', data: { values: { text: ' ' } } };
  expect(await alerts.prompt('Why?')).toBe('');
  answer = { role: 'cancel', data: { values: { text: 'So' } } };
  expect(await alerts.prompt('Why?')).toBeUndefined();
});

it('asks for another tap only if the browser refuses the action without one', async () => {
  const alerts = TestBed.inject(AlertsService);
  let isTapped = true;
  const copy = async () => {
    if (!isTapped) throw new DOMException('', 'NotAllowedError');
    return 'copied';
  };
  const opened = vi.fn(() => {
    isTapped = true;
    void buttons()[0]?.handler?.(undefined);
  });
  answer = {};
  whileOpen = opened;
  const runInTap = (action: () => Promise<string>) =>
    alerts.runInTap('Copy', 'https://example.org', 'Copy now', action);
  expect(await runInTap(copy)).toBe('copied');
  expect(opened).not.toHaveBeenCalled();

  isTapped = false;
  expect(await runInTap(copy)).toBe('copied');
  expect(opened).toHaveBeenCalledOnce();

  isTapped = false;
  whileOpen = () => undefined; // the person closes the question
  await expect(runInTap(copy)).rejects.toMatchObject({ name: 'AbortError' });

  const fail = () => Promise.reject(new Error('No network'));
  await expect(runInTap(fail)).rejects.toThrow('No network');
  expect(opened).toHaveBeenCalledOnce();
});

it('shows a question only once if the person taps twice, but shows it again later', async () => {
  const alerts = TestBed.inject(AlertsService);
  const opened = vi.fn();
  whileOpen = opened;
  answer = { role: 'confirm' };
  const ask = () => alerts.confirm('Delete it?');
  expect(await Promise.all([ask(), ask()])).toEqual([true, false]);
  expect(await ask()).toBe(true);
  expect(opened).toHaveBeenCalledTimes(2);
});
