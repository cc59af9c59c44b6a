/*
 * Requests fee summaries for tickets and match fees, in one variant for treasurers and one for
 * managers. The treasurer methods share a helper that checks the connection first and returns
 * false without a message. The manager methods send their request straight away and show a message
 * if it fails. In both variants an answer without a summary becomes an empty list, so callers must
 * tell false, which means no answer, from an empty list, which means no fees.
 */
import { inject, Service } from '@angular/core';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { EventFeeSummary, SummaryFilter } from '@common/wire/payments/invoices';
import type { Request } from '@common/wire/wire';
import { MoneyRequestsService, requiredProductsErrorKey } from '../../products/data/money-requests.service';

/** Sums up what members owe and have paid for the events of a season. */
@Service()
export class EventFeeSummariesService {
  private readonly requests = inject(MoneyRequestsService);
  private readonly socket = inject(WebsocketService);

  getTreasurerTicketSummary(filter: SummaryFilter): Promise<EventFeeSummary[] | false> {
    return this.requestTreasurerSummary('treasurerTicketSummary', filter);
  }

  getMatchFeeTreasurerSummary(filter: SummaryFilter): Promise<EventFeeSummary[] | false> {
    return this.requestTreasurerSummary('treasurerMatchFeeSummary', filter);
  }

  async getManagerTicketSummary(
    contactLabelIds: number[],
    clubSeasonId: number,
    eventType: Request<'managerTicketSummary'>['eventType'],
  ): Promise<EventFeeSummary[] | false> {
    // `as const` keeps the literal types of `limit` and `getLite`, which would otherwise widen to
    // `number` and `boolean`.
    const fields = { clubSeasonId, limit: -1, getLite: true, contactLabelIds, eventType } as const;
    const request = this.socket.request('managerTicketSummary', fields);
    const answer = await this.requests.toastOnError(
      request,
      this.requests.prefixErrorWith(requiredProductsErrorKey),
    );
    return answer ? (answer.summary ?? []) : false;
  }

  async managerMatchFeeSummary(
    teamIds: (number | null | undefined)[],
    clubSeasonId: number,
  ): Promise<EventFeeSummary[] | false> {
    // Drops null, undefined and also 0, so [12, null, 0] becomes [12]. If nothing is left, the
    // request is still sent, with an empty list.
    const contactLabelIds = teamIds.filter((id): id is number => !!id);
    const fields = { clubSeasonId, limit: -1, getLite: true, contactLabelIds } as const;
    const request = this.socket.request('managerMatchFeeSummary', fields);
    const answer = await this.requests.toastOnError(
      request,
      this.requests.prefixErrorWith(requiredProductsErrorKey),
    );
    return answer ? (answer.summary ?? []) : false;
  }

  private async requestTreasurerSummary(
    method: 'treasurerTicketSummary' | 'treasurerMatchFeeSummary',
    { contactLabelIds, ...otherFilters }: SummaryFilter,
  ): Promise<EventFeeSummary[] | false> {
    const isConnected = await this.requests.isConnected();
    if (!isConnected) return false;

    // Leaves the key out altogether when there are no label ids to filter by. An empty array is
    // truthy, so it is still sent.
    const fields = { ...otherFilters, ...(contactLabelIds && { contactLabelIds }) };
    const answer = await this.requests.falseOnError(this.socket.request(method, fields));
    return answer ? (answer.summary ?? []) : false;
  }
}
