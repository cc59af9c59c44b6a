import { effect, inject, untracked } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { isLive, isWaiting, labelsById, withDescendantLabels } from '@common/members';
import type { EventFixture } from '@common/wire/events';
import { EventFixtureService } from './event-fixture.service';
import { EventRightsService } from './event-rights.service';

/**
 * Loads the invited people of the open events again when members join a team. They are invited to the team's events,
 * but the server doesn't push this to others. Call it in an injection context.
 */
export function reloadInvitedWhenMembersJoin(shown: () => readonly EventFixture[]): void {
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
