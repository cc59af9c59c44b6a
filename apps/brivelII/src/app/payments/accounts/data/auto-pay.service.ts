import { inject, Injectable } from '@angular/core';
import { StoredContactsService } from '@app/contacts/data/stored-contacts.service';
import { told } from '@app/contacts/data/told';
import { ToastService } from '@app/platform/data/toast.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { ClubAttributesService } from '@app/shared/data/club-attributes.service';
import { autoPayAccount, autoPayLimit, isAutoPayable } from '@common/auto-pay';
import type { Contact } from '@common/wire/contacts';
import type { AutoPayStatement, DisputeData } from '@common/wire/payments/accounts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubRecord } from '@common/wire/session';
import { filter, firstValueFrom } from 'rxjs';

/** The monthly statements by which a club collects what its members owe. */
@Injectable({ providedIn: 'root' })
export class AutoPayService {
  private readonly wss = inject(WebsocketService);
  private readonly clubAttributes = inject(ClubAttributesService);
  private readonly contacts = inject(StoredContactsService);
  private readonly toasts = inject(ToastService);

  /** Where the monthly payments of a club go, by its code. Those that aren't here have none, or weren't asked about. */
  private readonly accounts = new Map<string, string>();

  /** Finds out whether the club collects monthly, which the rules about invoices need to know. */
  async checkClubAutoPay({ club, dravoVoucherId }: ClubRecord): Promise<boolean> {
    if (!club || !dravoVoucherId) return false;
    const rows = await firstValueFrom(
      this.clubAttributes.hasAttribute('AUTO_PAY').pipe(filter((known) => known !== undefined)),
      { defaultValue: false as const },
    );
    const row = rows && rows.find((one) => one.dravoVoucherId === dravoVoucherId);
    if (row) this.accounts.set(club, row.value);
    else this.accounts.delete(club);
    return !!row;
  }

  /** Whether the monthly payment will take an invoice, so that nobody has to pay it now. */
  isInvoiceAutoPayAble(club: ClubRecord, invoice: Invoice, member?: Contact): boolean {
    const account = autoPayAccount(this.accounts.get(club.club));
    return (
      !!account &&
      isAutoPayable(invoice, account, this.checkUserAutoPayLimit(club, member, invoice.userAccountId))
    );
  }

  /** What may be taken for a member each month, in whole units of the currency; 0 for nothing. */
  checkUserAutoPayLimit(club: ClubRecord, member?: Contact, userAccountId?: number): number {
    const target = userAccountId ? this.contacts.get(userAccountId) : member;
    const payerId = target?.address.autoPayerId ?? 0;
    const payer = payerId === target?.userAccountId ? target : this.contacts.get(payerId);
    return autoPayLimit(club, target, payer);
  }

  /** Of one member, or with -1 of the whole club. Fails when the server refuses. */
  async getAutoPay(
    targetUserAccountId: number,
    includeDependants: boolean,
    onlyDisputed: boolean,
    onlyPending: boolean,
    onlyPaid: boolean,
    onlyFailed?: boolean,
  ): Promise<AutoPayStatement[]> {
    const filters = { includeDependants, onlyDisputed, onlyPending, onlyPaid, onlyFailed };
    const answer = await this.wss.request('autoPayStatements', { targetUserAccountId, ...filters });
    return answer.autoPayStatements ?? [];
  }

  /** The statement and the chat in which the club answers; false when it was refused, which the person was told. */
  async sendDispute(autoPayStatementId: number, message: string, stripeInvoiceIds: number[]) {
    const disputeData: DisputeData = { message, stripeInvoiceIds };
    const request = this.wss.request('disputeAutoPayStatement', { autoPayStatementId, disputeData });
    return told(this.toasts, request);
  }

  /** Ends a dispute. The payment is taken when it was due, or at the given time. */
  async resolveStatement(
    { autoPayStatementId, paymentDue: due }: AutoPayStatement,
    paymentDue = due,
  ): Promise<AutoPayStatement | false> {
    const request = this.wss.request('resolveAutoPayStatement', { autoPayStatementId, paymentDue });
    const answer = await told(this.toasts, request);
    return answer && answer.autoPayStatement;
  }
}
