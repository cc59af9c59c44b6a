import { inject, Injectable } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { MoneyService } from '@app/platform/data/money.service';
import { Environment } from '@common/environment';
import { fullName, isDeletedMember } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { AutoPayService } from '../../accounts/data/auto-pay.service';
import type { MembershipRow } from './membership-rows';
import { optIn } from './membership-table';
import { MembershipsTableService } from './memberships-table.service';

/** The texts in the table of memberships, for all columns without a special layout. */
@Injectable()
export class MembershipCellsService {
  private readonly autoPays = inject(AutoPayService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly moneys = inject(MoneyService);
  private readonly table = inject(MembershipsTableService);

  private readonly cells: Partial<Record<string, (row: MembershipRow) => string | number | undefined>> = {
    membershipId: ({ contact }) => contact.userAccountId,
    teams: ({ teams }) => teams,
    sections: ({ sections }) => sections,
    product: ({ productTitle }) => productTitle,
    notes: ({ invoiceNotes }) => invoiceNotes,
    references: ({ references }) => references,
    seasonOptIn: (row) => {
      const answer = optIn(row, this.table.club());
      return answer && this.say(`optIn.${answer}`);
    },
    active: ({ days }) =>
      days < 0 ? '' : days > 9999 ? this.say('never') : this.say('days', { count: days }),
    adultJunior: ({ adult }) => this.say(adult ? 'adult' : 'junior'),
    dueDate: ({ overdue }) => this.day(overdue?.paymentDueTimestamp),
    method: ({ paymentMethod }) => paymentMethod && this.language.text(`payments.types.${paymentMethod}`),
    amount: ({ status, amountDue }) => status && this.money(amountDue),
    total: ({ status, amountPaid }) => status && this.money(amountPaid),
    requested: ({ requested }) => this.day(requested),
    joined: ({ contact, joinedDays }) =>
      isDeletedMember(contact) ? '' : this.say('days', { count: joinedDays }),
    created: ({ contact }) => this.day(contact.address.createdTimestamp),
    age: ({ age, contact }) => (age === 'unknown' ? '' : `${contact.dob} (${age})`),
    autoPay: ({ contact }) => this.autoPay(contact),
    invoices: ({ invoices }) => invoices.map(({ amount }) => this.money(amount)).join(', '),
  };

  text(column: string, row: MembershipRow): string {
    return String(this.cells[column]?.(row) ?? '');
  }

  private autoPay(member: Contact): string {
    if (Environment.clubsOverideAutoPay.includes(this.table.club().club)) return this.say('hasMethod');

    const payer = this.table.payerOf(member);
    if (payer && payer.userAccountId !== member.userAccountId) {
      return this.say('paidByOther', { name: fullName(payer) });
    }
    if (!this.table.hasPaymentMethod(member)) return this.say('noMethod');

    const limit = this.autoPays.checkUserAutoPayLimit(this.table.club(), member);
    return limit ? this.say('limit', { amount: this.money(limit) }) : this.say('notAgreed');
  }

  private say(name: string, values?: Record<string, unknown>): string {
    return this.language.text(`paymentCentre.${name}`, values);
  }

  private money(amount: number): string {
    return this.moneys.format(amount, this.table.currency());
  }

  private day(time = 0): string {
    return time > 0 ? this.dates.toFormat(time, 'd MMM yy') : '';
  }
}
