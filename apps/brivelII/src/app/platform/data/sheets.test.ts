/*
 * Runs `SheetsService` against a fake `ActionSheetController` that chooses a button as soon as the
 * sheet is created. `tap()` names the button by its text and returns the service with the list of
 * buttons that reached the controller. The tests then compare that list and the value that `ask()`
 * or `choose()` resolves to.
 */
import { TestBed } from '@angular/core/testing';
import type { ActionSheetButton, ActionSheetOptions } from '@ionic/angular';
import { ActionSheetController } from '@ionic/angular/action-sheet-controller';
import { provideTranslateService } from '@ngx-translate/core';
import { expect, it } from 'vitest';
import { SheetsService } from './sheets.service';

/** Prepares a sheet on which somebody taps the button with this text. */
function tap(text: string) {
  const shown: ActionSheetButton[] = [];
  const create = async ({ buttons }: ActionSheetOptions) => {
    shown.push(...(buttons as ActionSheetButton[]));
    // The button's own `data` comes back as the result. For "Cancel", which has no `data`, that is
    // undefined.
    const { role, data } = shown.find((button) => button.text === text) ?? {};
    return { present: async () => {}, onDidDismiss: async () => ({ role, data }) };
  };
  TestBed.configureTestingModule({
    providers: [provideTranslateService(), { provide: ActionSheetController, useValue: { create } }],
  });
  return { sheets: TestBed.inject(SheetsService), shown };
}

it('shows the buttons that have a text, and returns the chosen one', async () => {
  const { sheets, shown } = tap('Throw it away');
  const remove = { text: 'Throw it away', role: 'destructive' } as const;
  expect(await sheets.ask('The ball', { kick: 'Kick it', lend: undefined, remove })).toBe('remove');
  expect(shown.map(({ text, role }) => [text, role])).toEqual([
    ['Kick it', undefined],
    ['Throw it away', 'destructive'],
    ['Cancel', 'cancel'],
  ]);
});

it('returns undefined if the person cancels, but 0 if they choose an option with this value', async () => {
  const list = [
    { label: 'Full price', value: 0 },
    { label: 'Reduced', value: 7, checked: true },
  ];
  expect(await tap('Full price').sheets.choose('The fee', list)).toBe(0);
  // The module has already created its services, and TestBed refuses new providers until it is
  // reset.
  TestBed.resetTestingModule();
  const { sheets, shown } = tap('Cancel');
  expect(await sheets.choose('The fee', list)).toBeUndefined();
  // Index 1 is "Reduced", whose `checked: true` was turned into this role.
  expect(shown[1]?.role).toBe('selected');
});
