import { inject, Injectable } from '@angular/core';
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
@Injectable({ providedIn: 'root' })
export class ChaseFormsService {
  private readonly alerts = inject(AlertsService);
  private readonly links = inject(RegistrationLinksService);
  private readonly registration = inject(ClubRegistrationOptionsService);

  async chaseRegForms(table: MembersTableService): Promise<void> {
    if (table.currentClub().editedRegistrationOptions === 0) {
      return this.say('membersCenter.chase.noForms', 'membersCenter.chase.noFormsText');
    }

    if (!table.columns()['reFormComplete']?.visible) {
      const isSure = await this.alerts.confirm(
        'membersCenter.chase.hidden',
        'membersCenter.chase.hiddenText',
        'membersCenter.chase.show',
      );
      if (!isSure) return;
      if (!(await table.showSignedFormsColumn())) return;
    } else if (!(await table.loadSignedForms())) return;
    const [members, signed] = [table.membersInSections(), table.signedMemberIds()];
    if (!members || !signed) return this.say('membersCenter.chase.notReady');

    const club = table.currentClub();
    const questions = await this.registration.getClubRegistrationOptions(club);
    if (!questions) return;

    const labels = table.contactLabels();
    const filter = { labels, club, live: true, noStatements: true };
    const declarations = questions.filter(({ type }) => type === 'DECLARATION');
    const isAsked = (member: Contact, answering: Contact) =>
      questionsFor(member, declarations, { ...filter, answering }).questions.length > 0;
    await this.links.confirmAndRemind(membersToRemind(members, signed, isAsked));
  }

  private async say(header: string, message?: string): Promise<void> {
    void this.alerts.showMessage(header, message);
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
  const left = new Map(
    members
      .filter(({ userAccountId }) => !signedIds.has(userAccountId))
      .map((member) => [member.userAccountId, member]),
  );
  const signs = (reader: Contact, id: number) => {
    const member = left.get(id);
    return !!member && hasToSign(member, reader);
  };
  return members.filter(
    (member) =>
      !isWaiting(member) &&
      daysSince(member.lastActiveTimestamp, now) < RECENTLY_ACTIVE_DAYS &&
      [member.userAccountId, ...dependantIdsOf(member, member.addressBookId)].some((id) => signs(member, id)),
  );
}
