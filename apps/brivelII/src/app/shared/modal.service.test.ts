import { Component } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { Router } from '@angular/router';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { IonModalToken } from '@ionic/angular/ion-modal-token';
import { ModalController } from '@ionic/angular/modal-controller';
import { expect, it, vi } from 'vitest';
import { type ModalLoader, ModalScreen, ModalService } from './modal.service';

@Component({ template: '' })
class FormComponent extends ModalScreen<string> {
  hasChanges = true;

  protected override canLeave(): boolean {
    return !this.hasChanges;
  }
}

it('asks a form with changes before people leave it, but not when it closes itself', async () => {
  const modal: Pick<HTMLIonModalElement, 'canDismiss'> = { canDismiss: true };
  TestBed.configureTestingModule({ providers: [{ provide: IonModalToken, useValue: modal }] });
  const screen = TestBed.createComponent(FormComponent).componentInstance;
  const closes = (role?: string) => typeof modal.canDismiss === 'function' && modal.canDismiss('saved', role);

  expect(await Promise.all([closes(), closes('backdrop'), closes('gesture')])).toEqual([true, false, false]);
  screen.hasChanges = false;
  expect(await closes('backdrop')).toBe(true);
});

it('also asks the pages below the top one, but not those that are already closed', async () => {
  const modal: Pick<HTMLIonModalElement, 'canDismiss'> = { canDismiss: true };
  TestBed.configureTestingModule({ providers: [{ provide: IonModalToken, useValue: modal }] });
  const leaves = () => typeof modal.canDismiss === 'function' && modal.canDismiss(undefined, 'backdrop');
  const [below, above] = [TestBed.createComponent(FormComponent), TestBed.createComponent(FormComponent)];
  above.componentInstance.hasChanges = false;
  expect(await leaves()).toBe(false);
  below.componentInstance.hasChanges = false;
  above.componentInstance.hasChanges = true;
  expect(await leaves()).toBe(false);
  above.destroy();
  expect(await leaves()).toBe(true);
});

it('opens a modal only once for two quick taps, and again later', async () => {
  const dismiss: ((result: { data: string }) => void)[] = [];
  const create = async () =>
    Object.assign(document.createElement('div'), {
      present: async () => {},
      onWillDismiss: async () => {},
      onDidDismiss: () => new Promise((resolve) => dismiss.push(resolve)),
    });
  TestBed.configureTestingModule({
    providers: [
      { provide: ModalController, useValue: { create } },
      { provide: LanguageService, useValue: { loadAllTexts: async () => {} } },
      { provide: ResolutionService, useValue: {} },
    ],
  });
  vi.stubGlobal('matchMedia', () => ({ matches: false }));
  const modals = TestBed.inject(ModalService);
  const screen: ModalLoader<object, string> = async () => FormComponent;
  const first = modals.open(screen, {});
  expect(await modals.open(screen, {})).toBeUndefined();
  await vi.waitFor(() => expect(dismiss).toHaveLength(1));
  dismiss[0]?.({ data: 'saved' });
  expect(await first).toBe('saved');

  void modals.open(screen, {});
  await vi.waitFor(() => expect(dismiss).toHaveLength(2));
  vi.unstubAllGlobals();
});

it.each([
  ['doesn’t open a menu if another page was opened in the meantime', {}, 0],
  ['opens a menu if its page has only replaced its address in the meantime', { replaceUrl: true }, 1],
])('%s', async (_, extras, shown) => {
  const ends = { onWillDismiss: async () => ({}), onDidDismiss: async () => ({}) };
  const modal = Object.assign(document.createElement('div'), { ...ends, present: vi.fn(async () => {}) });
  vi.stubGlobal('matchMedia', () => ({ matches: false }));
  let turn = { id: 1, extras: {} };
  const router = { currentNavigation: () => null, lastSuccessfulNavigation: () => turn };
  TestBed.configureTestingModule({
    providers: [
      { provide: ModalController, useValue: { create: async () => modal } },
      { provide: LanguageService, useValue: { loadAllTexts: async () => {} } },
      { provide: ResolutionService, useValue: { isMobileResolution: true } },
      { provide: Router, useValue: router },
    ],
  });
  const screen: ModalLoader<object, string> = async () => {
    turn = { id: 2, extras };
    return FormComponent;
  };
  expect(
    await TestBed.inject(ModalService).open(screen, {}, { openedBy: new Event('click') }),
  ).toBeUndefined();
  expect(modal.present).toHaveBeenCalledTimes(shown);
  vi.unstubAllGlobals();
});

it('returns the result of a screen even if people close it with a tap beside it', async () => {
  const modal = Object.assign(document.createElement('div'), {
    present: async () => {},
    onWillDismiss: async () => {},
    onDidDismiss: async () => ({ role: 'backdrop' }),
  });
  class ImportComponent extends ModalScreen<number> {
    protected override resultOnDismiss(): number {
      return 3;
    }
  }
  const create = async () => {
    TestBed.runInInjectionContext(() => new ImportComponent());
    return modal;
  };
  TestBed.configureTestingModule({
    providers: [
      { provide: IonModalToken, useValue: modal },
      { provide: ModalController, useValue: { create } },
      { provide: LanguageService, useValue: { loadAllTexts: async () => {} } },
      { provide: ResolutionService, useValue: {} },
    ],
  });
  vi.stubGlobal('matchMedia', () => ({ matches: false }));
  const screen: ModalLoader<object, number> = async () => ImportComponent;
  expect(await TestBed.inject(ModalService).open(screen, {})).toBe(3);
  vi.unstubAllGlobals();
});

it('closes open alerts before a switch to another club, and stays if one of them needs an answer', async () => {
  const getTop = async () => undefined;
  const stands = (provide: unknown, useValue: object) => ({ provide, useValue });
  TestBed.configureTestingModule({
    providers: [
      stands(ModalController, { getTop }),
      stands(LanguageService, {}),
      stands(ResolutionService, {}),
    ],
  });
  const ask = (backdropDismiss: boolean) => {
    const question = document.createElement('ion-alert');
    const dismiss = vi.fn(async () => (question.remove(), true));
    document.body.append(Object.assign(question, { backdropDismiss, dismiss }));
    return dismiss;
  };
  const modals = TestBed.inject(ModalService);
  const optional = ask(true);
  expect(await modals.dismissAll()).toBe(true);
  expect(optional).toHaveBeenCalledWith(undefined, 'cancel');
  const held = ask(false);
  expect(await modals.dismissAll()).toBe(false);
  expect(held).not.toHaveBeenCalled();
});
