import { inject, Service } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { Contact } from '@common/wire/contacts';
import type { Invoice, MembershipFilter } from '@common/wire/payments/invoices';
import { MoneyRequestsService } from '../../products/data/money-requests.service';
import { mergeInvoiceChanges } from './merged-invoices';

interface CachedReport {
  invoices: Invoice[];
  /** When the latest of these invoices was changed. */
  lastEditedTimestamp: number;
}

/** Loads the invoices for memberships, and keeps those of the whole club in memory. */
@Service()
export class MembershipInvoicesService {
  private readonly requests = inject(MoneyRequestsService);
  private readonly socket = inject(WebsocketService);
  private readonly clubs = inject(ClubService);
  private readonly rights = inject(RightsService).rights;

  private readonly cachedReports = this.clubs.createClubState<Map<string, CachedReport>>();
  private readonly pendingReports = new Map<string, Promise<Invoice[] | false>>();

  /**
   * Returns the invoices for a season's memberships. Only changes since the last request are loaded, unless `full` is
   * set.
   */
  getMembershipInvoiceReport(filter: MembershipFilter, full = false): Promise<Invoice[] | false> {
    const { club } = this.clubs.getCurrentClub();
    const key = JSON.stringify([club, full, filter]);
    const pendingReport = this.pendingReports.get(key);
    if (pendingReport) return pendingReport;

    const report = this.loadMembershipReport(filter, full).finally(() => this.pendingReports.delete(key));
    this.pendingReports.set(key, report);
    return report;
  }

  private async loadMembershipReport(
    requestedFilter: MembershipFilter,
    full: boolean,
  ): Promise<Invoice[] | false> {
    const isConnected = await this.requests.isConnected();
    if (!isConnected) return false;

    const { userAccountIds, ...seasonFilter } = requestedFilter;
    const cacheKey = JSON.stringify(seasonFilter);
    // If the list of all members is already cached, only its changes are requested.
    const isCached = !!this.cachedReports.value?.has(cacheKey);
    const filter = isCached ? seasonFilter : requestedFilter;
    // Coaches only get the invoices of their own members. Their list can't be cached, because a new member also brings
    // older invoices.
    const isForAllMembers = isCached || !userAccountIds;
    const canBeCached = this.rights().canManagePayments && isForAllMembers;
    const cachedReport = canBeCached && !full ? this.cachedReports.value?.get(cacheKey) : undefined;
    const request = this.socket.request('getMembershipInvoiceReport', {
      ...filter,
      ...(cachedReport && { syncTimestamp: cachedReport.lastEditedTimestamp }),
    });
    const answer = await this.requests.falseOnError(request);
    if (!answer) return false;

    const report = updatedReport(cachedReport, answer.stripeInvoices);
    if (canBeCached) {
      this.cacheReport(cacheKey, report);
    }
    return [...report.invoices];
  }

  private cacheReport(cacheKey: string, report: CachedReport): void {
    const reports = this.cachedReports.value;
    if (reports) {
      reports.set(cacheKey, report);
    } else {
      this.cachedReports.next(new Map([[cacheKey, report]]));
    }
  }

  /** Removes a deleted invoice from the reports in memory. */
  removeDeletedInvoice(stripeInvoiceId: number): void {
    for (const report of this.cachedReports.value?.values() ?? []) {
      report.invoices = report.invoices.filter((invoice) => invoice.stripeInvoiceId !== stripeInvoiceId);
    }
  }
}

/** With more members than this, the whole list is requested, because it can be cached. */
const MAX_REQUESTED_MEMBERS = 200;

/** The part of a filter that limits a report to these members. */
export function filterForMembers(members: readonly Pick<Contact, 'userAccountId'>[]): {
  userAccountIds?: number[];
} {
  if (members.length > MAX_REQUESTED_MEMBERS) return {};
  return { userAccountIds: members.map(({ userAccountId }) => userAccountId) };
}

/** Applies the changed invoices to a report, or creates a new report from them. */
function updatedReport(report: CachedReport | undefined, changedInvoices: Invoice[]): CachedReport {
  const invoices = report ? mergeInvoiceChanges(report.invoices, changedInvoices) : changedInvoices;
  // These times come from the server. If the clock of the device is fast, its own time would miss later payments.
  let lastEditedTimestamp = report?.lastEditedTimestamp ?? -1;
  for (const { editedTimestamp } of changedInvoices) {
    lastEditedTimestamp = Math.max(lastEditedTimestamp, editedTimestamp);
  }
  return { invoices, lastEditedTimestamp };
}
