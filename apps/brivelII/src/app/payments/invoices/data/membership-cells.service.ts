import { inject, Injectable } from '@angular/core';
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

/** The texts in the table of memberships, for all columns without a special layout. */
@Injectable()
export class MembershipCellsService {
  private readonly autoPays = inject(AutoPayService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly moneys = inject(MoneyService);
  private readonly table = inject(MembershipsTableService);

  private readonly cellTexts: Partial<Record<string, (row: MembershipRow) => string | number | undefined>> = {
    membershipId: ({ contact }) => contact.userAccountId,
    teams: ({ teams }) => teams,
    sections: ({ sections }) => sections,
    product: ({ productTitle }) => productTitle,
    notes: ({ invoiceNotes }) => invoiceNotes,
    references: ({ references }) => references,
    seasonOptIn: (row) => {
      const answer = seasonAnswerOf(row, this.table.club());
      return answer && this.translate(`optIn.${answer}`);
    },
    active: ({ daysSinceActive }) =>
      daysSinceActive < 0
        ? ''
        : daysSinceActive > 9999
          ? this.translate('never')
          : this.translate('days', { count: daysSinceActive }),
    adultJunior: ({ isAdult }) => this.translate(isAdult ? 'adult' : 'junior'),
    dueDate: ({ overdue }) => this.formatDate(overdue?.paymentDueTimestamp),
    method: ({ paymentMethod }) => paymentMethod && this.language.text(`payments.types.${paymentMethod}`),
    amount: ({ status, amountDue }) => status && this.formatAmount(amountDue),
    total: ({ status, amountPaid }) => status && this.formatAmount(amountPaid),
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

  private autoPayText(member: Contact): string {
    if (Environment.clubsOverideAutoPay.includes(this.table.club().club)) return this.translate('hasMethod');

    const payer = this.table.payerOf(member);
    if (payer && payer.userAccountId !== member.userAccountId) {
      return this.translate('paidByOther', { name: fullName(payer) });
    }
    if (!this.table.hasPaymentMethod(member)) return this.translate('noMethod');

    const limit = this.autoPays.checkUserAutoPayLimit(this.table.club(), member);
    return limit
      ? this.translate('limit', { amount: this.formatAmount(limit) })
      : this.translate('notAgreed');
  }

  private translate(name: string, values?: Record<string, unknown>): string {
    return this.language.text(`paymentCentre.${name}`, values);
  }

  private formatAmount(amount: number): string {
    return this.moneys.format(amount, this.table.currency());
  }

  private formatDate(time = 0): string {
    return time > 0 ? this.dates.toFormat(time, 'd MMM yy') : '';
  }
}
