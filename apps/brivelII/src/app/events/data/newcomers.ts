/*
 * Compares the team members of each open event with those found in the previous run of an effect,
 * and reloads the event's invitations if somebody is new. The ids from the last run stay in a map
 * that the effect's closure keeps. An event without earlier ids only has its members recorded.
 */
import { effect, inject, untracked } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { isLive, isWaiting, labelsById, withDescendantLabels } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { EventFixtureService } from './event-fixture.service';
import { EventRightsService } from './event-rights.service';

/**
 * Loads the invited people of the open events again when members join a team. They are invited to the team's events,
 * but the server doesn't push this to others. Call it in an injection context.
 */
export function reloadInvitedWhenMembersJoin(openEvents: () => readonly EventFixture[]): void {
  const eventRights = inject(EventRightsService);
  const events = inject(EventFixtureService);
  const isAddressBookComplete = toSignal(inject(AddressBookService).full2022AddressBookReady);
  let memberIdsByEvent = new Map<number, ReadonlySet<number>>();
  effect(() => {
    const members = isAddressBookComplete() ? (eventRights.members() ?? []) : [];
    const labels = labelsById(eventRights.allLabels() ?? []);
    const previousMemberIds = memberIdsByEvent;
    // Replaced before the early return, so a run without members also forgets the old ids. The
    // next full list is then a new starting point and causes no reloads.
    memberIdsByEvent = new Map();
    if (!members.length) return;

    for (const { eventFixtureId, contactLabelIds, eventUsersData } of openEvents()) {
      // Skipped events get no entry, so their first run with invitations loaded only records ids.
      if (!eventUsersData) continue;

      const memberIds = memberIdsOfTeams(members, withDescendantLabels(contactLabelIds, labels));
      memberIdsByEvent.set(eventFixtureId, memberIds);
      const knownIds = previousMemberIds.get(eventFixtureId);
      // If 4 and 7 were known, 4 and 9 cause a reload, but 4 alone doesn't.
      const hasNewMember = !!knownIds && [...memberIds].some((id) => !knownIds.has(id));
      if (hasNewMember) {
        // Signals read synchronously in this call would otherwise become dependencies of the
        // effect.
        untracked(() => void events.getInviteData(eventFixtureId, { forceReload: true }));
      }
    }
  });
}

function memberIdsOfTeams(members: readonly Contact[], teamIds: ReadonlySet<number>): ReadonlySet<number> {
  const isInTeam = ({ addressLabels }: Contact) =>
    addressLabels.some((teamRole) => isLive(teamRole) && teamIds.has(teamRole.contactLabelId));
  // Somebody who stops waiting counts as new in the next run.
  const teamMembers = members.filter((member) => !isWaiting(member) && isInTeam(member));
  return new Set(teamMembers.map(({ userAccountId }) => userAccountId));
}
