/*
 * Tests when the onboarding tour opens, at which slide it starts and how progress is stored. Each
 * test describes a situation as a story, and `setUp` turns it into a club record, stored
 * attributes and a fake server behind the websocket. The real tour service then runs against
 * these, with `ClubService` real as well. Tests judge it by its return values, by the screens it
 * asked to open and by the attributes that it saved.
 */
import { inject } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { Router } from '@angular/router';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { ClubService, noClub } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { ClubFolderService } from '@app/shared/data/club-folder.service';
import { ModalService } from '@app/shared/modal.service';
import { DAY_MS } from '@common/time';
import type { ClubRecord } from '@common/wire/session';
import type { UserAttribute } from '@common/wire/sign-up';
import { ModalController } from '@ionic/angular/modal-controller';
import { DateTime } from 'luxon';
import { expect, it, vi } from 'vitest';
import { documentsSlide, tutSlides } from './onboarding-slides';
import { OnboardingSlidesService } from './onboarding-slides.service';
import { UserCheckService } from './user-check.service';

const labels = (slides: { label: string }[]) => slides.map(({ label }) => label);

/**
 * What a test can vary about the club, the person and the page. Fields that are left out take the
 * defaults of `setUp`.
 */
interface Story {
  /**
   * The club's age in days.
   */
  age?: number;
  /** The slides that the person has already seen. */
  seen?: string;
  /**
   * Names of actions that the server reports as already done by this person.
   */
  actions?: string[];
  pack?: string;
  /** The step at which the club's setup was left. */
  setup?: string;
  url?: string;
  /**
   * Replaces fields of the club record, including the creation date that is derived from `age`.
   */
  club?: Partial<ClubRecord>;
}

function setUp({ age = 400, seen, actions = [], pack, setup, url = '/app/dashboard', club }: Story = {}) {
  const row = (name: string, value: string, attributeId: number): UserAttribute => ({
    attributeId,
    userAccountId: 1,
    dravoVoucherId: 7,
    created: 1,
    edited: 1,
    name,
    value,
  });
  // An empty `seen` still creates a row, unlike an empty `pack` or `setup`. Only undefined means
  // that no progress was ever stored.
  const attributes = [
    ...(seen === undefined ? [] : [row('onBoardingSlidesProgress', seen, 1)]),
    ...(pack ? [row('freeFolderAccess', pack, 2)] : []),
    ...(setup ? [row('newClubSetup', setup, 3)] : []),
  ];
  const saved: UserAttribute[] = [];
  // Plays the server: it returns the story's actions and attributes, stores what is saved, and
  // answers other methods with an empty object.
  const request = async (method: string, fields: { attribute: UserAttribute }) => {
    if (method === 'getUserActions') {
      return { actions: actions.map((name) => ({ name, latestDate: 1 })), attributes };
    }
    if (method !== 'setAttribute') return {};
    const { attribute } = fields;
    // An attribute without a positive id gets a new one, as in a database. The first save with -1
    // gets 10, and a second save with -1 would get 11, which reveals a duplicate record.
    const attributeId = attribute.attributeId > 0 ? attribute.attributeId : 10 + saved.length;
    saved.push({ ...attribute, attributeId });
    return { attribute: { ...attribute, attributeId } };
  };
  const open = vi.fn<
    (screen: unknown, inputs: { tutSlides: { label: string }[]; startIndex: number }) => Promise<void>
  >(async () => {});
  const offer = vi.fn();
  // Reports that no alert or modal is on the screen.
  const none = { getTop: async () => undefined };
  TestBed.configureTestingModule({
    providers: [
      { provide: AlertsService, useValue: none },
      { provide: ClubFolderService, useValue: { openFreeFolderModal: offer } },
      { provide: DateTimeService, useValue: { getLocal: () => DateTime.now() } },
      { provide: ModalController, useValue: none },
      { provide: ModalService, useValue: { open, whenAllOpened: async () => undefined } },
      { provide: Router, useValue: { url } },
      { provide: UserCheckService, useValue: {} },
      {
        provide: UserAccountService,
        // A factory can call `inject`, so the account shares the `ClubService` instance that
        // receives the record below.
        useFactory: () => ({
          clubService: inject(ClubService),
          getCurrentUser: () => ({ userAccountId: 1 }),
        }),
      },
      { provide: WebsocketService, useValue: { request } },
    ],
  });
  // The voucher id 7 matches the one in the attribute rows, which ties the stored progress to this
  // club.
  const record = {
    ...noClub,
    club: 'saltmarsh',
    addressBookId: 3,
    dravoVoucherId: 7,
    createdDateTimestamp: Date.now() - age * DAY_MS,
    ...club,
  };
  TestBed.inject(ClubService).nextAllClubs([record], 'saltmarsh');
  const tour = TestBed.inject(OnboardingSlidesService);
  // Reads the calls only when it is asked, and returns the label of the slide at which each opened
  // screen started.
  const shown = () => open.mock.calls.map(([, { tutSlides, startIndex }]) => tutSlides[startIndex]?.label);
  return { tour, open, offer, saved, shown };
}

it('shows documents earlier for clubs created since April 2023, and begins with the badge if there is none', async () => {
  const { tour } = setUp({ club: { groupIcon: '/brivel/brandGFX/greyLogoActual.png' } });

  const place = (createdDateTimestamp: number) =>
    labels(tour.thisGetSlides({ createdDateTimestamp })).indexOf('clubdocuments');
  // The two dates are one millisecond apart. Just before the limit the documents come after all
  // the standard slides, and from the limit on they are seventh, at index 6.
  expect([place(1680562799999), place(1680562800000)]).toEqual([tour.tutSlides.length, 6]);

  expect(labels(await tour.getSlides())[0]).toBe('branding');
  expect(labels(await tour.getSlides('sideMenu'))).not.toContain('branding');
});

/**
 * The expected order for newer clubs, with the documents after the first six slides.
 */
const all = labels([...tutSlides.slice(0, 6), documentsSlide, ...tutSlides.slice(6)]);

// `greets` is what `checkNewClub` returns, and `shown` holds the starting slide of each screen it
// opened. No story expects both a greeting and a slide. Setup "2" still waits for the colours and
// holds the tour back, while "4" is finished and lets it open.
it.each<[string, Story, { greets: boolean; shown: unknown[] }]>([
  ['an old club without any progress', {}, { greets: false, shown: [all[0]] }],
  ['whose badge is known', { actions: ['hasBranding'] }, { greets: false, shown: [all[1]] }],
  ['a new club, begun', { age: 1, seen: 'members' }, { greets: false, shown: [] }],
  ['a new club, seen whole', { age: 1, seen: all.join() }, { greets: true, shown: [] }],
  [
    'a new club, seen whole, and the menu too',
    { age: 1, seen: all.join(), actions: ['seenAdminMenu'] },
    { greets: false, shown: [] },
  ],
  ['a new club, dismissed', { age: 1, seen: 'dismissed' }, { greets: false, shown: [] }],
  ['an old club, dismissed', { seen: 'dismissed' }, { greets: true, shown: [] }],
  ['on home, by a link', { url: '/app/dashboard?from=mail' }, { greets: false, shown: [all[0]] }],
  ['a new club, not set up yet', { age: 0, setup: '2' }, { greets: false, shown: [] }],
  ['a new club, just set up', { age: 0, setup: '4' }, { greets: false, shown: [all[0]] }],
  ['in a chat', { url: '/app/chats/7' }, { greets: false, shown: [] }],
  ['on the welcome pages', { url: '/welcome/create' }, { greets: false, shown: [] }],
])('decides between the greeting and the tour: %s', async (_, story, expected) => {
  const { tour, shown } = setUp(story);
  // The properties are evaluated in order, so `shown()` runs after the check has finished. If they
  // were swapped, the list would be read too early.
  expect({ greets: await tour.checkNewClub(), shown: shown() }).toEqual(expected);
});

it('never opens while the person is typing', async () => {
  const { tour, open } = setUp();
  // The field has to be in the document, because a detached element can't take the focus.
  const field = document.body.appendChild(document.createElement('input'));
  field.focus();
  await tour.checkNewClub();
  // Removed before the assertion, so that a failure doesn't leave a focused field for the next
  // tests.
  field.remove();
  expect(open).not.toHaveBeenCalled();
});

it('offers the free drills once instead of the tour', async () => {
  // Only `setTimeout` is faked, so the club's age is still measured with the real clock.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const { tour, offer, open } = setUp({ age: 1, pack: 'rugbyPack' });
  // The promise isn't awaited yet, because the fake time has to move on while the check runs.
  const greets = tour.checkNewClub();
  await vi.advanceTimersByTimeAsync(2000);
  vi.useRealTimers();
  expect(await greets).toBe(false);
  expect(offer).toHaveBeenCalledExactlyOnceWith('rugbyPack', expect.objectContaining({ club: 'saltmarsh' }));
  expect(open).not.toHaveBeenCalled();
});

it('stores each slide once in the same record, even if the person is quick', async () => {
  const { tour, saved } = setUp();
  // All four calls start without waiting for each other. The second "members" must add nothing, so
  // three saves remain.
  await Promise.all(['members', 'calendar', 'members', 'chats'].map((label) => tour.record(label)));

  expect(saved.map(({ value }) => value)).toEqual(['members', 'members,calendar', 'members,calendar,chats']);
  // One distinct id means that the later saves reused the record created by the first.
  expect(new Set(saved.map(({ attributeId }) => attributeId)).size).toBe(1);
  expect(tour.lastSeenSubject.value).toBe('chats');
});

it('continues after the last slide that was seen, and opens only once at a time', async () => {
  const { tour, shown } = setUp({ seen: 'members,calendar' });
  // The stored progress arrives asynchronously, and opening before that would start from the wrong
  // slide.
  await vi.waitFor(() => expect(tour.lastSeenSubject.value).toBe('calendar'));
  await Promise.all([tour.open(), tour.open()]);
  await tour.open('members');
  await tour.open('unknown');
  // The two simultaneous calls share one screen, at the third slide. A given label takes
  // precedence over the stored progress, and an unknown one leads to the first slide.
  expect(shown()).toEqual([all[2], all[1], all[0]]);
});
