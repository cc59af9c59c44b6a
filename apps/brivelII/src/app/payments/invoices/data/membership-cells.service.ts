import { inject, Service } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { MoneyService } from '@app/platform/data/money.service';
import { Environment } from '@common/environment';
import { fullName, isDeletedMember } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { AutoPayService } from '../../accounts/data/auto-pay.service';
import type { MembershipRow } from './membership-rows';
import { seasonAnswerOf } from './membership-table';
import { MembershipsTableService } from './memberships-table.service';

/** Members who have never opened the app have more days than this, because these are counted from 1970. */
const MAX_REAL_DAYS = 9999;

/** The texts in the table of memberships, for all columns without a special layout. */
@Service({ autoProvided: false })
export class MembershipCellsService {
  private readonly autoPay = inject(AutoPayService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly money = inject(MoneyService);
  private readonly table = inject(MembershipsTableService);

  /** For each column, a function that returns the text of its cell in a row. */
  private readonly cellTexts: Partial<Record<string, (row: MembershipRow) => string | number | undefined>> = {
    membershipId: ({ contact }) => contact.userAccountId,
    teams: ({ teams }) => teams,
    sections: ({ sections }) => sections,
    product: ({ productTitle }) => productTitle,
    notes: ({ invoiceNotes }) => invoiceNotes,
    references: ({ references }) => references,
    seasonOptIn: (row) => this.seasonAnswerText(row),
    active: ({ daysSinceActive }) => this.activityText(daysSinceActive),
    adultJunior: ({ isAdult }) => this.translate(isAdult ? 'adult' : 'junior'),
    dueDate: ({ overdue }) => this.formatDate(overdue?.paymentDueTimestamp),
    method: ({ paymentMethod }) => paymentMethod && this.language.text(`payments.types.${paymentMethod}`),
    amount: ({ status, amountDue }) => (status ? this.formatAmount(amountDue) : ''),
    total: ({ status, amountPaid }) => (status ? this.formatAmount(amountPaid) : ''),
    requested: ({ requestedTimestamp }) => this.formatDate(requestedTimestamp),
    joined: ({ contact, daysSinceJoined }) =>
      isDeletedMember(contact) ? '' : this.translate('days', { count: daysSinceJoined }),
    created: ({ contact }) => this.formatDate(contact.address.createdTimestamp),
    age: ({ age, contact }) => (age === 'unknown' ? '' : `${contact.dob} (${age})`),
    autoPay: ({ contact }) => this.autoPayText(contact),
    invoices: ({ invoices }) => invoices.map(({ amount }) => this.formatAmount(amount)).join(', '),
  };

  cellText(column: string, row: MembershipRow): string {
    return String(this.cellTexts[column]?.(row) ?? '');
  }

  /** Says whether the member wants to stay for the season for which the club asks. */
  private seasonAnswerText(row: MembershipRow): string {
    const answer = seasonAnswerOf(row, this.table.club());
    return answer ? this.translate(`optIn.${answer}`) : '';
  }

  /** Says when the member last opened the app. Former members have a negative number of days. */
  private activityText(daysSinceActive: number): string {
    if (daysSinceActive < 0) return '';
    if (daysSinceActive > MAX_REAL_DAYS) return this.translate('never');
    return this.translate('days', { count: daysSinceActive });
  }

  /** Says whether the member has agreed to monthly payments, and how much these may be. */
  private autoPayText(member: Contact): string {
    const club = this.table.club();
    if (Environment.clubsOverideAutoPay.includes(club.club)) return this.translate('hasMethod');

    const payer = this.table.payerOf(member);
    if (payer && payer.userAccountId !== member.userAccountId) {
      return this.translate('paidByOther', { name: fullName(payer) });
    }
    if (!this.table.hasPaymentMethod(member)) return this.translate('noMethod');

    const limit = this.autoPay.checkUserAutoPayLimit(club, member);
    if (!limit) return this.translate('notAgreed');
    return this.translate('limit', { amount: this.formatAmount(limit) });
  }

  private translate(key: string, values?: Record<string, unknown>): string {
    return this.language.text(`paymentCentre.${key}`, values);
  }

  private formatAmount(amount: number): string {
    return this.money.format(amount, this.table.currency());
  }

  private formatDate(timestamp = 0): string {
    return timestamp > 0 ? this.dates.toFormat(timestamp, 'd MMM yy') : '';
  }
}
