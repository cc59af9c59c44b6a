/*
 * Takes one person through a series of changed rights while a guarded page is open, and checks
 * after each change where the router is and how many messages were shown. The guard and the
 * service read the same `known` subject, so a single `tell` changes what both see. The steps build
 * on each other, so their order matters.
 */
import { Component } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { provideRouter, Router } from '@angular/router';
import type { Rights } from '@common/rights';
import { NavController } from '@ionic/angular/nav-controller';
import { BehaviorSubject } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { LanguageService } from '../platform/data/language.service';
import { ToastService } from '../platform/data/toast.service';
import { ClubService } from '../session/data/club.service';
import { RightsService } from '../session/data/rights.service';
import { requireAnyRight } from '../session/guards/rights.guard';
import { ModalService } from '../shared/modal.service';
import { LostRightsService } from './lost-rights.service';

@Component({ template: '' })
class Page {}

it('leaves a page and says why, but only when the person has lost the right for it', async () => {
  vi.useFakeTimers();
  const known = new BehaviorSubject<Partial<Rights>>({ clubAdmin: true, canManagePayments: true });
  const said: string[] = [];
  let isWriting = false;
  // Reads the subject when it is called, so the guard judges by the newest rights.
  const may = (...rights: (keyof Rights)[]) => Promise.resolve(rights.some((right) => known.value[right]));
  TestBed.configureTestingModule({
    providers: [
      provideRouter([
        { path: 'app/roles', canActivate: [requireAnyRight('clubAdmin')], component: Page },
        { path: '**', component: Page },
      ]),
      { provide: RightsService, useValue: { loadedRights: known, hasAnyRight: may } },
      { provide: ModalService, useValue: { dismissAll: () => Promise.resolve(!isWriting) } },
      {
        provide: LanguageService,
        useValue: { loadAllTexts: () => Promise.resolve(), text: (key: string) => key },
      },
      { provide: ClubService, useValue: { getCurrentClub: () => ({ title: 'Saltmarsh' }) } },
      { provide: ToastService, useValue: { presentToastWithOptions: (text: string) => said.push(text) } },
      {
        provide: NavController,
        // `router` is declared further down, which works because this arrow function only runs
        // later, when the controller is injected.
        useFactory: () => ({ navigateRoot: (to: never) => router().navigateByUrl(to) }),
      },
    ],
  });
  const router = () => TestBed.inject(Router);
  // Running the timers gets past the 500 ms debounce, without which the service wouldn't have
  // checked anything yet.
  const tell = async (rights: Partial<Rights>) => {
    known.next(rights);
    await vi.runAllTimersAsync();
    return router().url;
  };
  await router().navigateByUrl('/app/roles');
  TestBed.inject(LostRightsService);
  expect(await tell({ clubAdmin: true })).toBe('/app/roles');
  expect(said).toEqual([]);
  isWriting = true;
  expect(await tell({ isTeamManager: true })).toBe('/app/roles');
  // The message comes before the question about unsaved changes.
  expect(said).toHaveLength(1);
  isWriting = false;
  // The service listens for this event after a refused dismissal. The URL is still the reported
  // one, so no second message follows.
  document.dispatchEvent(new Event('ionModalDidDismiss'));
  await vi.runAllTimersAsync();
  expect(router().url).toBe('/app/dashboard');
  await router().navigateByUrl('/app/chats');
  // Chats matches `**`, which has no guard, so even a person without rights stays.
  expect(await tell({})).toBe('/app/chats');
  expect(said).toHaveLength(1);
  vi.useRealTimers();
});
