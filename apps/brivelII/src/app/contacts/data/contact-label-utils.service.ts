import { inject, Injectable } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { isWorthReporting } from '@app/session/data/request-error';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { FeedbackService } from '@app/shared/data/feedback.service';
import { isDeletedMember, isInCurrentSeason, isLive, labelsById, relativeIds } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import type { Reply, Request } from '@common/wire/wire';
import { AddressBookService } from './address-book.service';
import type { ContactLabelService } from './contact-label.service';
import { flatten } from './label-tree';
import { MembersService } from './members.service';
import { cmpStringsWithNumbers } from './natural-order';

/** A heading (the key of its text), a team or group of the member, or a team of one of their dependants. */
export type TeamListEntry = { label: string } | { contactLabel: ContactLabel; theContact?: Contact };

/** Functions that need both the club's members and its teams. */
@Injectable({ providedIn: 'root' })
export class ContactLabelUtilsService {
  private readonly wss = inject(WebsocketService);
  private readonly toasts = inject(ToastService);
  private readonly feedback = inject(FeedbackService);
  private readonly members = inject(MembersService);
  private readonly addressBook = inject(AddressBookService);

  readonly cmpStringsWithNumbers = cmpStringsWithNumbers;

  /** Returns the list, followed by the node and everything below it. */
  flattenTree(node: ContactLabel, list: ContactLabel[] = []): ContactLabel[] {
    return [...list, ...flatten([node])];
  }

  /**
   * The labels that a member can use. If `mode` is true, these are their own teams and groups and the management
   * groups.
   */
  processContactLabels(mode: 'admin' | boolean, labels: ContactLabel[], member: Contact | CurrentUser) {
    if (mode !== true) return labels;
    const places = member.addressLabels ?? [];
    return labels.filter((label) => {
      const own = places.some(
        (place) =>
          place.contactLabelId === label.contactLabelId &&
          isLive(place) &&
          isLive(label) &&
          (place.clubRole.isManager || !label.displayRegistration || label.displayTeam),
      );
      return own || (label.displayManagement && places.length > 0);
    });
  }

  /**
   * Lists the member's teams and groups, the teams of their dependants, and all teams of the club if there are others.
   */
  buildUserTeamList(
    labelService: ContactLabelService,
    labels: ContactLabel[],
    member: Contact | CurrentUser,
  ): TeamListEntry[] {
    const byId = labelsById(labels.filter(isLive));
    const teams = labelService
      .flattenLabelTree(false, false, labels)
      .filter(({ displayTeam }) => displayTeam)
      .map((contactLabel) => {
        const section = byId.get(contactLabel.parentSectionContactLabelId);
        return section ? { ...contactLabel, parentSectionName: section.name } : contactLabel;
      });
    const labelsOf = (person: Contact | CurrentUser) =>
      (person.addressLabels ?? [])
        .filter((place) => isLive(place) && (place.clubRole.isManager || place.clubRole.isPlayer))
        .map(({ contactLabelId }) => byId.get(contactLabelId))
        .filter((label) => label !== undefined);
    const named = labelsById(teams);
    const entry = (label: ContactLabel) => ({ contactLabel: named.get(label.contactLabelId) ?? label });

    const mine = labelsOf(member);
    const myTeams = mine.filter((label) => label.displayTeam || label.displayManagement).map(entry);
    const myGroups = mine
      .filter((label) => !label.displayTeam && !label.displayManagement && !label.displayRegistration)
      .map(entry);
    const ownTeams = labelsById(mine.filter(({ displayTeam }) => displayTeam));
    const dependants = relativeIds(member.dependants, labels[0]?.addressBookId ?? 0)
      .map((userAccountId) => this.addressBook.getContactSync(userAccountId))
      .filter((contact) => contact !== undefined)
      .flatMap((theContact) =>
        labelsOf(theContact)
          .filter(({ displayTeam }) => displayTeam)
          .map((label) => ({ theContact, ...entry(label) })),
      );
    return [
      ...under('teamsPage.myTeams', myTeams),
      ...under('teamsPage.myGroups', myGroups),
      ...dependants,
      ...(teams.length > ownTeams.size ? under('teamsPage.allTeams', teams.map(entry)) : []),
    ];
  }

  /** The members who would be in no team or group without this one. Returns false if they can't be loaded. */
  async checkEmpty(contactLabelId: number, labels: ContactLabel[]): Promise<Contact[] | false> {
    const current = labelsById(labels.filter((label) => isLive(label) && isInCurrentSeason(label)));
    const members = await this.members.getMembers();
    return (
      members &&
      members.filter((member) => {
        const places = member.addressLabels.filter(
          (place) => isLive(place) && current.has(place.contactLabelId),
        );
        // A member can have several roles in one team, so each team is counted once.
        const ids = new Set(places.map((place) => place.contactLabelId));
        return !isDeletedMember(member) && ids.size === 1 && ids.has(contactLabelId);
      })
    );
  }

  /** The address with which calendars can subscribe to a team's events, or false. */
  async getTeamCalendar(fields: Request<'getTeamCalendar'>): Promise<Reply<'getTeamCalendar'> | false> {
    try {
      return await this.wss.request('getTeamCalendar', fields);
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (!isWorthReporting(error)) return false;
      const notReady = error.serverMessage.includes('Team has no ics file');
      void this.toasts.presentToast(notReady ? 'events.calNotReady' : 'events.UnknownError');
      if (!notReady) {
        this.feedback.sendFeedback('ERR r_getTeamCalendar', error.serverMessage);
      }
      return false;
    }
  }
}

const under = <Entry>(label: string, entries: Entry[]) => (entries.length ? [{ label }, ...entries] : []);
