import { effect, inject, untracked } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { isLive, isWaiting, labelsById, withDescendantLabels } from '@common/members';
import type { EventFixture } from '@common/wire/events';
import { EventFixtureService } from './event-fixture.service';
import { EventRightsService } from './event-rights.service';

/**
 * Who comes onto a team is asked to what it has planned, of which the server tells nobody else. So this asks again who
 * is invited to the events that somebody has open. It needs an injection context.
 */
export function followNewcomers(shown: () => readonly EventFixture[]): void {
  const rights = inject(EventRightsService);
  const events = inject(EventFixtureService);
  const isBookWhole = toSignal(inject(AddressBookService).full2022AddressBookReady);
  let onTeams = new Map<number, ReadonlySet<number>>();
  effect(() => {
    const members = isBookWhole() ? (rights.members() ?? []) : [];
    const labels = labelsById(rights.allLabels() ?? []);
    const before = onTeams;
    onTeams = new Map();
    for (const { eventFixtureId, contactLabelIds, eventUsersData } of members.length ? shown() : []) {
      if (!eventUsersData) continue;
      const teams = withDescendantLabels(contactLabelIds, labels);
      const people = members.filter(
        (member) =>
          !isWaiting(member) &&
          member.addressLabels.some((place) => isLive(place) && teams.has(place.contactLabelId)),
      );
      const known = before.get(eventFixtureId);
      onTeams.set(eventFixtureId, new Set(people.map(({ userAccountId }) => userAccountId)));
      if (known && people.some(({ userAccountId }) => !known.has(userAccountId))) {
        untracked(() => void events.getInviteData(eventFixtureId, true));
      }
    }
  });
}
