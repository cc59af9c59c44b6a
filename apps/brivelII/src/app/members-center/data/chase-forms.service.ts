import { inject, Injectable } from '@angular/core';
import { daysSince } from '@app/payments/invoices/data/centre-member';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ClubRegistrationOptionsService } from '@app/registration/data/club-registration-options.service';
import { dependantIdsOf, isWaiting } from '@common/members';
import { questionsFor } from '@common/registration-questions';
import type { Contact } from '@common/wire/contacts';
import type { MembersTableService } from './members-table.service';
import { RegistrationLinksService } from './registration-links.service';

/** In days. Who stays away longer isn't written to. */
const LATELY = 31;

/** Asks members to fill in the registration form who haven't signed it. */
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
      if (!(await table.makeVisible())) return;
    } else if (!(await table.checkRegDetails())) return;
    const [members, signed] = [table.members(), table.signed()];
    if (!members || !signed) return this.say('membersCenter.chase.notReady');

    const club = table.currentClub();
    const questions = await this.registration.getClubRegistrationOptions(club);
    if (!questions) return;

    const labels = table.contactLabels();
    const filter = { labels, club, live: true, noStatements: true };
    const declarations = questions.filter(({ type }) => type === 'DECLARATION');
    const isAsked = (member: Contact, answering: Contact) =>
      questionsFor(member, declarations, { ...filter, answering }).questions.length > 0;
    await this.links.chase(unsigned(members, signed, isAsked));
  }

  private async say(header: string, message?: string): Promise<void> {
    void this.alerts.tell(header, message);
  }
}

/**
 * Who was here in the last 30 days and finds a form left to sign, their own or that of a child: some only adults sign, or who
 * is new. Who waits to be let in has a list of their own.
 */
export function unsigned(
  members: readonly Contact[],
  signed: ReadonlySet<number>,
  isAsked: (member: Contact, answering: Contact) => boolean,
  now = Date.now(),
): Contact[] {
  const left = new Map(
    members
      .filter(({ userAccountId }) => !signed.has(userAccountId))
      .map((member) => [member.userAccountId, member]),
  );
  const signs = (reader: Contact, id: number) => {
    const member = left.get(id);
    return !!member && isAsked(member, reader);
  };
  return members.filter(
    (member) =>
      !isWaiting(member) &&
      daysSince(member.lastActiveTimestamp, now) < LATELY &&
      [member.userAccountId, ...dependantIdsOf(member, member.addressBookId)].some((id) => signs(member, id)),
  );
}
