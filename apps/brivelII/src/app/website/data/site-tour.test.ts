/*
 * Checks when `offerTutorial` leaves a tutorial open and records it as seen. The modal services
 * are replaced by functions that add plain elements to the real document, because the service
 * looks there for the focused element and for the tutorial. Each case can disturb the person
 * before the offer or while the tutorial opens.
 */
import { TestBed } from '@angular/core/testing';
import { GeneralModalService } from '@app/shared/data/general-modal.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { ModalService } from '@app/shared/modal.service';
import { of } from 'rxjs';
import { afterEach, expect, it, vi } from 'vitest';
import { SiteTourService } from './site-tour.service';

vi.mock('@app/shared/shared.screens', () => ({ siteTutorial: async () => undefined }));

/** Creates SVG elements in place of Ionic's components, which another test may have registered. */
const kind = 'http://www.w3.org/2000/svg';

/**
 * An input has to be a real HTML element to take the focus and match the service's selector.
 * `dismiss` removes the element, so a dismissed tutorial can no longer be found.
 */
const add = (tag: string, id = '') => {
  const made = tag === 'input' ? document.createElement(tag) : document.createElementNS(kind, tag);
  const element = Object.assign(made, { id, dismiss: async () => element.remove() });
  document.body.append(element);
  return element;
};
const tutorial = () => document.querySelector('#siteTutorial');

// A tutorial left in the body would be found by the next case.
afterEach(() => document.body.replaceChildren());

// `before` acts ahead of the service's checks, so nothing opens. `meanwhile` acts after them: two
// modals are then open, and the tutorial is dismissed again without being recorded.
it.each([
  { name: 'isn’t doing anything', before: () => {}, meanwhile: () => {}, opens: true },
  { name: 'has a form open', before: () => add('ion-modal'), meanwhile: () => {}, opens: false },
  { name: 'is typing', before: () => add('input').focus(), meanwhile: () => {}, opens: false },
  {
    name: 'opens a form at the same time',
    before: () => {},
    meanwhile: () => add('ion-modal'),
    opens: false,
  },
])('opens the tutorial for a person who $name: $opens', async ({ before, meanwhile, opens }) => {
  const record = vi.fn();
  const openSiteSettingsTutorial = async () => {
    add('ion-modal', 'siteTutorial');
    meanwhile();
  };
  TestBed.configureTestingModule({
    providers: [
      { provide: GeneralModalService, useValue: { openSiteSettingsTutorial } },
      { provide: ModalService, useValue: { whenAllOpened: async () => {} } },
      { provide: UserActionService, useValue: { hasAction: () => of(false), record } },
    ],
  });
  before();
  // One rectangle is enough for the service to consider the page still visible.
  const page = { getClientRects: () => [{}] } as unknown as HTMLElement;
  await TestBed.inject(SiteTourService).offerTutorial('PAGE_BUILDER', page);
  expect(!!tutorial()).toBe(opens);
  // A tutorial that wasn't shown is offered again later.
  expect(record).toHaveBeenCalledTimes(opens ? 1 : 0);
});
