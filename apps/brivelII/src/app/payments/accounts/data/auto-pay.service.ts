import { inject, Injectable } from '@angular/core';
import { told } from '@app/contacts/data/told';
import { ToastService } from '@app/platform/data/toast.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { AutoPayStatement, DisputeData } from '@common/wire/payments/accounts';

/** The monthly statements by which a club collects what its members owe. */
@Injectable({ providedIn: 'root' })
export class AutoPayService {
  private readonly wss = inject(WebsocketService);
  private readonly toasts = inject(ToastService);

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
