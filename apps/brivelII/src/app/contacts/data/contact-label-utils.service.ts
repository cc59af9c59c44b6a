import { inject, Service } from '@angular/core';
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
import { flattenLabels } from './label-tree';
import { MembersService } from './members.service';
import { cmpStringsWithNumbers } from './natural-order';

/**
 * An entry in a member's list of teams. `label` is the translation key of a heading. `theContact` is set for a
 * dependant's team.
 */
export type TeamListEntry = { label: string } | { contactLabel: ContactLabel; theContact?: Contact };

/** Functions that need both the club's members and its teams. */
@Service()
export class ContactLabelUtilsService {
  private readonly socket = inject(WebsocketService);
  private readonly toasts = inject(ToastService);
  private readonly feedback = inject(FeedbackService);
  private readonly members = inject(MembersService);
  private readonly addressBook = inject(AddressBookService);

  readonly cmpStringsWithNumbers = cmpStringsWithNumbers;

  /** Adds a label and all labels below it to the end of a list. Returns the new list. */
  flattenTree(node: ContactLabel, list: ContactLabel[] = []): ContactLabel[] {
    return [...list, ...flattenLabels([node])];
  }

  /**
   * Returns the labels that a member can use. If `mode` is true, leaves out teams to which the member doesn't belong.
   */
  processContactLabels(mode: 'admin' | boolean, labels: ContactLabel[], member: Contact | CurrentUser) {
    if (mode !== true) return labels;

    const addressLabels = (member.addressLabels ?? []).filter(isLive);
    const isOwnLabel = (label: ContactLabel) => {
      const isRegistrationGroup = label.displayRegistration && !label.displayTeam;
      return addressLabels.some(
        ({ contactLabelId, clubRole }) =>
          contactLabelId === label.contactLabelId && (clubRole.isManager || !isRegistrationGroup),
      );
    };
    const hasAnyRole = !!member.addressLabels?.length;
    return labels.filter(
      (label) => (isLive(label) && isOwnLabel(label)) || (label.displayManagement && hasAnyRole),
    );
  }

  /** Lists the member's own teams first, then the teams of their dependants, and then all teams of the club. */
  buildUserTeamList(
    labelService: ContactLabelService,
    labels: ContactLabel[],
    member: Contact | CurrentUser,
  ): TeamListEntry[] {
    const liveLabels = labelsById(labels.filter(isLive));
    const allLabels = labelService.flattenLabelTree(false, false, labels);
    const teams = withSectionNames(
      allLabels.filter(({ displayTeam }) => displayTeam),
      liveLabels,
    );
    const teamsWithSection = labelsById(teams);
    const toEntry = (label: ContactLabel) => ({
      contactLabel: teamsWithSection.get(label.contactLabelId) ?? label,
    });

    const ownLabels = findOwnLabels(member, liveLabels);
    const ownTeams = ownLabels.filter((label) => label.displayTeam || label.displayManagement);
    const ownGroups = ownLabels.filter(
      (label) => !label.displayTeam && !label.displayManagement && !label.displayRegistration,
    );
    const dependantTeams = this.findDependants(member, labels).flatMap((theContact) => {
      const dependantLabels = findOwnLabels(theContact, liveLabels);
      const dependantTeams = dependantLabels.filter(({ displayTeam }) => displayTeam);
      return dependantTeams.map((team) => ({ theContact, ...toEntry(team) }));
    });
    const entries = [
      ...withHeading('teamsPage.myTeams', ownTeams.map(toEntry)),
      ...withHeading('teamsPage.myGroups', ownGroups.map(toEntry)),
      ...dependantTeams,
    ];

    const ownTeamCount = labelsById(ownLabels.filter(({ displayTeam }) => displayTeam)).size;
    const hasOtherTeams = teams.length > ownTeamCount;
    if (!hasOtherTeams) return entries;
    return [...entries, ...withHeading('teamsPage.allTeams', teams.map(toEntry))];
  }

  private findDependants(member: Contact | CurrentUser, labels: ContactLabel[]): Contact[] {
    const dependantIds = relativeIds(member.dependants, labels[0]?.addressBookId ?? 0);
    return dependantIds
      .map((userAccountId) => this.addressBook.getContactSync(userAccountId))
      .filter((contact) => contact !== undefined);
  }

  /** Returns the members who are only in this team or group, or false if the members can't be loaded. */
  async checkEmpty(contactLabelId: number, labels: ContactLabel[]): Promise<Contact[] | false> {
    const currentLabels = labelsById(labels.filter((label) => isLive(label) && isInCurrentSeason(label)));
    const members = await this.members.getMembers();
    if (!members) return false;

    return members.filter((member) => {
      const currentRoles = member.addressLabels.filter(
        (addressLabel) => isLive(addressLabel) && currentLabels.has(addressLabel.contactLabelId),
      );
      // A member can have several roles in one team, so each team is counted once.
      const labelIds = new Set(currentRoles.map((addressLabel) => addressLabel.contactLabelId));
      const isOnlyLabel = labelIds.size === 1 && labelIds.has(contactLabelId);
      return isOnlyLabel && !isDeletedMember(member);
    });
  }

  /** Returns the address with which calendars can subscribe to a team's events, or false. */
  async getTeamCalendar(fields: Request<'getTeamCalendar'>): Promise<Reply<'getTeamCalendar'> | false> {
    try {
      return await this.socket.request('getTeamCalendar', fields);
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (!isWorthReporting(error)) return false;

      const isNotReady = error.serverMessage.includes('Team has no ics file');
      void this.toasts.presentToast(isNotReady ? 'events.calNotReady' : 'events.UnknownError');
      if (!isNotReady) {
        this.feedback.sendFeedback('ERR r_getTeamCalendar', error.serverMessage);
      }
      return false;
    }
  }
}

/** Adds to each team the name of its section. */
function withSectionNames(teams: ContactLabel[], labels: ReadonlyMap<number, ContactLabel>): ContactLabel[] {
  return teams.map((team) => {
    const section = labels.get(team.parentSectionContactLabelId);
    return section ? { ...team, parentSectionName: section.name } : team;
  });
}

/** Returns the teams and groups in which somebody is a player or a manager. */
function findOwnLabels(
  person: Contact | CurrentUser,
  labels: ReadonlyMap<number, ContactLabel>,
): ContactLabel[] {
  const addressLabels = (person.addressLabels ?? []).filter(
    (addressLabel) =>
      isLive(addressLabel) && (addressLabel.clubRole.isManager || addressLabel.clubRole.isPlayer),
  );
  return addressLabels
    .map(({ contactLabelId }) => labels.get(contactLabelId))
    .filter((label) => label !== undefined);
}

const withHeading = <Entry>(heading: string, entries: Entry[]) =>
  entries.length ? [{ label: heading }, ...entries] : [];
