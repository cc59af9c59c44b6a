import { inject, Injectable } from '@angular/core';
import { daysSince } from '@app/payments/invoices/data/centre-member';
import { AlertsService } from '@app/platform/data/alerts.service';
import { isWaiting } from '@common/members';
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
    await this.links.chase(unsigned(members, signed));
  }

  private async say(header: string, message?: string): Promise<void> {
    void this.alerts.tell(header, message);
  }
}

/** Who was here in the last 30 days and hasn't signed. Who waits to be let in has a list of their own. */
export const unsigned = (
  members: readonly Contact[],
  signed: ReadonlySet<number>,
  now = Date.now(),
): Contact[] =>
  members.filter(
    (member) =>
      !isWaiting(member) &&
      !signed.has(member.userAccountId) &&
      daysSince(member.lastActiveTimestamp, now) < LATELY,
  );
