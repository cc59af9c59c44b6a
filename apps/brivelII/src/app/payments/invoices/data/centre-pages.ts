import { inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { RightsService } from '@app/session/data/rights.service';
import { RightPaneService } from '@app/shared/data/right-pane.service';
import { distinctUntilChanged, map, of, switchMap } from 'rxjs';
import { AutoPayService } from '../../accounts/data/auto-pay.service';

/** A tab of the payment centre, which opens one of its pages. */
export interface PaymentCentreTab {
  /** The last part of the page's URL. */
  path: string;
  /** Returns the translation key of the tab's name. */
  labelKey: () => string;
  /** Returns the number in the tab's badge. */
  badgeCount?: () => number;
  /** Some tabs are only shown to treasurers of the whole club. */
  isShown?: () => boolean;
}

/** The tabs of the payment centre in their order. Call this in an injection context. */
export const paymentCentreTabs = (): PaymentCentreTab[] => [
  { path: 'memberships', labelKey: () => 'paymentCentre.memberships' },
  { path: 'matchFees', labelKey: () => 'paymentCentre.fees' },
  { path: 'reports', labelKey: () => 'paymentCentre.reports' },
  { path: 'autoPayDisputes', ...disputesTab() },
];

/**
 * Returns a guard for pages that show a table with a pane beside it. If the next page closes the table, the guard asks
 * about unsaved changes in the pane.
 */
export function createUnsavedChangesGuard(): () => Promise<boolean> {
  const pane = inject(RightPaneService);
  return async () => !pane.isTableClosing(/\/paymentCenter|^\/app\/manage\/?$/) || pane.canLeave();
}

/** The tab for disputed and failed monthly payments. Its badge shows their number. */
function disputesTab(): Pick<PaymentCentreTab, 'labelKey' | 'badgeCount' | 'isShown'> {
  const { rights, rightsChanges } = inject(RightsService);
  const autoPay = inject(AutoPayService);
  const disputesSummary = toSignal(
    rightsChanges.pipe(
      map(({ canManagePayments }) => canManagePayments),
      distinctUntilChanged(),
      switchMap((canManagePayments) =>
        canManagePayments ? autoPay.getAutoPayDisputesFailedSummary() : of(undefined),
      ),
    ),
  );
  return {
    labelKey: () => {
      const { hasFailed = false, hasDisputed = false } = disputesSummary() ?? {};
      if (!hasFailed) return 'autoPay.disputes.tabs.disputes';
      return hasDisputed ? 'autoPay.disputes.tabs.both' : 'autoPay.disputes.tabs.failed';
    },
    badgeCount: () => disputesSummary()?.count ?? 0,
    isShown: () => rights().canManagePayments,
  };
}
