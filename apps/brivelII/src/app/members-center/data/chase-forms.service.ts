import { inject, Service } from '@angular/core';
import { daysSince } from '@app/payments/invoices/data/centre-member';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ClubRegistrationOptionsService } from '@app/registration/data/club-registration-options.service';
import { dependantIdsOf, isWaiting } from '@common/members';
import { questionsFor } from '@common/registration-questions';
import type { Contact } from '@common/wire/contacts';
import type { MembersTableService } from './members-table.service';
import { RegistrationLinksService } from './registration-links.service';

/** Members who haven't used the app for this number of days don't get a reminder. */
const RECENTLY_ACTIVE_DAYS = 31;

/** Reminds members who haven't signed the registration form. */
@Service()
export class ChaseFormsService {
  private readonly alerts = inject(AlertsService);
  private readonly links = inject(RegistrationLinksService);
  private readonly registration = inject(ClubRegistrationOptionsService);

  async chaseRegForms(table: MembersTableService): Promise<void> {
    const usesForm = table.currentClub().editedRegistrationOptions !== 0;
    if (!usesForm) {
      void this.alerts.showMessage('membersCenter.chase.noForms', 'membersCenter.chase.noFormsText');
      return;
    }

    const isLoaded = await this.loadSignedForms(table);
    if (!isLoaded) return;

    const members = table.membersInSections();
    const signedIds = table.signedMemberIds();
    if (!members || !signedIds) {
      void this.alerts.showMessage('membersCenter.chase.notReady');
      return;
    }

    const club = table.currentClub();
    const questions = await this.registration.getClubRegistrationOptions(club);
    if (!questions) return;

    const declarations = questions.filter(({ type }) => type === 'DECLARATION');
    const questionFilter = { labels: table.contactLabels(), club, live: true, noStatements: true };
    const hasToSign = (member: Contact, answering: Contact) =>
      questionsFor(member, declarations, { ...questionFilter, answering }).questions.length > 0;
    await this.links.confirmAndRemind(membersToRemind(members, signedIds, hasToSign));
  }

  /**
   * Loads who has signed the form. If this column is hidden, it asks whether to show it. Returns false if the person says
   * no, or if loading fails.
   */
  private async loadSignedForms(table: MembersTableService): Promise<boolean> {
    const isColumnVisible = !!table.columns()['reFormComplete']?.visible;
    if (isColumnVisible) return table.loadSignedForms();

    const wantsColumn = await this.alerts.confirm(
      'membersCenter.chase.hidden',
      'membersCenter.chase.hiddenText',
      'membersCenter.chase.show',
    );
    return wantsColumn && table.showSignedFormsColumn();
  }
}

/**
 * The members to remind of the registration form. They were active in the last 30 days, and have to sign it for
 * themselves or for a child. `hasToSign` tells whether a member has anything to sign, as some declarations are only for
 * adults or new members. People who wait to be accepted aren't included.
 */
export function membersToRemind(
  members: readonly Contact[],
  signedIds: ReadonlySet<number>,
  hasToSign: (member: Contact, answering: Contact) => boolean,
  now = Date.now(),
): Contact[] {
  const unsignedMembers = new Map(
    members
      .filter(({ userAccountId }) => !signedIds.has(userAccountId))
      .map((member) => [member.userAccountId, member]),
  );
  const hasToSignFor = (reader: Contact, memberId: number) => {
    const member = unsignedMembers.get(memberId);
    return !!member && hasToSign(member, reader);
  };
  return members.filter((member) => {
    const isRecentlyActive = daysSince(member.lastActiveTimestamp, now) < RECENTLY_ACTIVE_DAYS;
    if (isWaiting(member) || !isRecentlyActive) return false;

    const ownAndChildIds = [member.userAccountId, ...dependantIdsOf(member, member.addressBookId)];
    return ownAndChildIds.some((id) => hasToSignFor(member, id));
  });
}
