/*
 * Checks the order in which `handlePress` tries its steps, and when it hands the press on to
 * `next`. The controllers are replaced by small objects whose `getTop`, `isOpen` and `dismiss`
 * answer as each test needs, while the service that stores the slide is real. The tests call
 * `handlePress` directly instead of sending a button event, so they can await the whole press
 * before they look at the result.
 */
import { Component, signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { MenuController } from '@ionic/angular/menu-controller';
import { ModalController } from '@ionic/angular/modal-controller';
import { PopoverController } from '@ionic/angular/popover-controller';
import { firstValueFrom } from 'rxjs';
import { afterEach, expect, it, vi } from 'vitest';
import { AlertsService } from '../platform/data/alerts.service';
import { SheetsService } from '../platform/data/sheets.service';
import { closeOnBack } from '../shared/data/close-on-back';
import { MobileHomeService } from '../shared/data/mobile-home.service';
import { BackButtonService } from './back-button.service';

afterEach(() => {
  // The service searches the whole document for `.homeSlides`, so an element left here would add a
  // step to the next test.
  document.body.replaceChildren();
  vi.unstubAllGlobals();
});

it('undoes one thing with each press, the topmost first', async () => {
  const done: string[] = [];
  const open = new Set(['modal', 'menu']);
  // Removes the name from `open`, so that the next press no longer finds this overlay, and records
  // that it was closed.
  const closes = (name: string) => async () => void (open.delete(name), done.push(name));
  const overlay = (name: string) => ({
    getTop: async () =>
      open.has(name)
        ? { querySelector: () => null, dismiss: async () => (await closes(name)(), true) }
        : undefined,
  });
  // Action sheets are the first step. Their error must only be logged, so that the later steps
  // still run in the same press.
  const broken = { getTop: () => Promise.reject(new Error('No overlay')) };
  const menu = { isOpen: async () => open.has('menu'), close: async () => (await closes('menu')(), true) };
  TestBed.configureTestingModule({
    providers: [
      { provide: SheetsService, useValue: broken },
      { provide: AlertsService, useValue: { getTop: async () => undefined } },
      { provide: MenuController, useValue: menu },
      { provide: ModalController, useValue: overlay('modal') },
      { provide: PopoverController, useValue: overlay('popover') },
    ],
  });
  // The history has several entries, but the person has already returned to the first page.
  vi.spyOn(history, 'length', 'get').mockReturnValue(3);
  // `canGoBack` takes precedence over the length of 3. With the length alone, the fourth press
  // would call `history.back()` and not reach `next`.
  vi.stubGlobal('navigation', { canGoBack: false });
  vi.spyOn(console, 'warn').mockReturnValue();
  const home = TestBed.inject(MobileHomeService);
  home.setMobileSlide(1);
  const slides = document.body.appendChild(document.createElement('div'));
  slides.className = 'homeSlides';
  // A width of 0 would count as home not being visible, and the slide would stay at 1.
  Object.defineProperty(slides, 'offsetWidth', { value: 390 });

  const button = TestBed.inject(BackButtonService);
  const next = () => void done.push('left to others');
  for (let press = 0; press < 4; press++) {
    await button.handlePress(next);
    done.push(`slide ${await firstValueFrom(home.getMobileSlides())}`);
  }
  // The first two presses close the modal and the menu and leave slide 1 alone. The third returns
  // to slide 0, and the fourth finds nothing to undo.
  expect(done).toEqual(['modal', 'slide 1', 'menu', 'slide 1', 'slide 0', 'left to others', 'slide 0']);
});

@Component({ template: '' })
class Search {
  readonly isOpen = signal(true);

  constructor() {
    closeOnBack(this.isOpen, () => this.isOpen.set(false));
  }
}

it('closes what covers the page, and leaves the page with the next press', async () => {
  const none = { getTop: async () => undefined };
  TestBed.configureTestingModule({
    providers: [
      { provide: SheetsService, useValue: none },
      { provide: AlertsService, useValue: none },
      { provide: MenuController, useValue: { isOpen: async () => false } },
      { provide: ModalController, useValue: none },
      { provide: PopoverController, useValue: none },
    ],
  });
  vi.stubGlobal('navigation', { canGoBack: false });
  const search = TestBed.createComponent(Search);
  Object.defineProperty(search.nativeElement, 'offsetWidth', { value: 390 });
  const button = TestBed.inject(BackButtonService);
  const leave = vi.fn();
  // The first press closes the search without calling `leave`. The second finds nothing open and
  // no history, so `leave` is called once.
  for (const times of [0, 1]) {
    await search.whenStable();
    await button.handlePress(leave);
    expect(search.componentInstance.isOpen()).toBe(false);
    expect(leave).toHaveBeenCalledTimes(times);
  }
});

it('changes nothing below a modal that stays open, or below an alert that has to be answered', async () => {
  // Resolves to false, like a modal that refuses to close. The press still counts as used, so the
  // open menu stays untouched.
  const dismiss = vi.fn(async () => false);
  let alert: { backdropDismiss: boolean } | undefined;
  const none = { getTop: async () => undefined };
  // Serves both as the menu's `close` and as `next`, so one check shows that neither was called.
  const close = vi.fn();
  TestBed.configureTestingModule({
    providers: [
      { provide: SheetsService, useValue: none },
      { provide: AlertsService, useValue: { getTop: async () => alert } },
      { provide: MenuController, useValue: { isOpen: async () => true, close } },
      {
        provide: ModalController,
        useValue: { getTop: async () => ({ querySelector: () => null, dismiss }) },
      },
      { provide: PopoverController, useValue: none },
    ],
  });
  const button = TestBed.inject(BackButtonService);
  await button.handlePress(close);
  expect(dismiss).toHaveBeenCalledWith(undefined, 'backdrop');
  expect(close).not.toHaveBeenCalled();

  alert = { backdropDismiss: false };
  await button.handlePress(close);
  expect(close).not.toHaveBeenCalled();
  alert = { backdropDismiss: true };
  await button.handlePress(close);
  expect(close).toHaveBeenCalledOnce();
  // Still the one call from the first press: while an alert is open, `handlePress` returns before
  // it reaches the modal.
  expect(dismiss).toHaveBeenCalledOnce();
});
