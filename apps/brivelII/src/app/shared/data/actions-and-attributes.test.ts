import { inject } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { ClubService, noClub } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { firstDefinedValue } from '@common/loadable';
import type { UserAttribute } from '@common/wire/sign-up';
import { expect, it, vi } from 'vitest';
import { UserActionService } from './user-action.service';
import { UserAttributesService } from './user-attributes.service';

const row: UserAttribute = {
  attributeId: -1,
  userAccountId: 1,
  dravoVoucherId: 7,
  created: -1,
  edited: -1,
  name: 'freeFolderAccess',
  value: 'rugbyPack',
};

function setUp(answers: Record<string, unknown>) {
  const request = vi.fn(async (...[method]: [string, object]) => {
    if (!answers[method]) throw new RequestError('No');
    return answers[method];
  });
  const session = () => ({
    clubService: inject(ClubService),
    getCurrentUser: () => ({ userAccountId: 1 }),
  });
  TestBed.configureTestingModule({
    providers: [
      { provide: WebsocketService, useValue: { request } },
      { provide: UserAccountService, useFactory: session },
    ],
  });
  enter('saltmarsh');
  return { request, sent: (method: string) => request.mock.calls.filter(([name]) => name === method).length };
}

function enter(club: string) {
  TestBed.inject(ClubService).nextAllClubs([{ ...noClub, club, addressBookId: 3, dravoVoucherId: 7 }], club);
}

it('records an action only once if several callers do it at the same time', async () => {
  const { sent } = setUp({ getUserActions: { actions: [], attributes: [] }, recordAction: {} });
  const actions = TestBed.inject(UserActionService);

  actions.recordOnce('startedChat');
  actions.recordOnce('startedChat');
  await vi.waitFor(() => expect(sent('recordAction')).toBe(1));

  expect(await firstDefinedValue(actions.hasAction('startedChat'))).toMatchObject({ name: 'startedChat' });
  expect([sent('getUserActions'), sent('recordAction')]).toEqual([1, 1]);
});

it('returns false for a missing attribute, and the saved one afterwards', async () => {
  const saved = { ...row, attributeId: 5 };
  const { request } = setUp({
    getUserActions: { actions: [], attributes: [] },
    setAttribute: { attribute: saved },
  });
  const attributes = TestBed.inject(UserAttributesService);

  expect(await firstDefinedValue(attributes.hasAttribute('freeFolderAccess'))).toBe(false);
  expect(await attributes.recordAttribute(row.name, row.value)).toEqual(saved);
  expect(request).toHaveBeenLastCalledWith('setAttribute', { attribute: row });
  expect(await firstDefinedValue(attributes.hasAttribute(['other', 'freeFolderAccess']))).toEqual([saved]);
});

it("emits nothing if the data can't be loaded, and tries again in the next club", async () => {
  const answers: Record<string, unknown> = {};
  const { request } = setUp(answers);
  const seen: unknown[] = [];
  const actions = TestBed.inject(UserActionService);
  const subscription = actions.hasAction('seenAdminMenu').subscribe((action) => seen.push(action));
  await vi.waitFor(() => expect(request).toHaveBeenCalledTimes(1));
  expect(seen).toEqual([undefined]);
  expect(await TestBed.inject(UserAttributesService).record(row)).toBe(false);

  answers['getUserActions'] = { actions: [{ name: 'seenAdminMenu', latestDate: 1 }], attributes: [] };
  enter('another');
  await vi.waitFor(() => expect(seen.at(-1)).toMatchObject({ latestDate: 1 }));
  subscription.unsubscribe();
});
