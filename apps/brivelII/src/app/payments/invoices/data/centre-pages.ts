import { inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { RightsService } from '@app/session/data/rights.service';
import { RightPaneService } from '@app/shared/data/right-pane.service';
import { distinctUntilChanged, map, of, switchMap } from 'rxjs';
import { AutoPayService } from '../../accounts/data/auto-pay.service';

/** A page of the payment centre. The order is that of its tabs. */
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

/** The pages of the payment centre. Call this in an injection context. */
export const paymentCentreTabs = (): PaymentCentreTab[] => [
  { path: 'memberships', labelKey: () => 'paymentCentre.memberships' },
  { path: 'matchFees', labelKey: () => 'paymentCentre.fees' },
  { path: 'reports', labelKey: () => 'paymentCentre.reports' },
  { path: 'autoPayDisputes', ...disputesTab() },
];

/**
 * Returns a guard for tables with a pane beside them. It asks about unsaved changes in the pane if the next page closes
 * it: another table, or the start of the administration. On all other pages, the pane and its changes are kept.
 */
export function createUnsavedChangesGuard(): () => Promise<boolean> {
  const [pane, router] = [inject(RightPaneService), inject(Router)];
  return async () => {
    const next = router.currentNavigation()?.finalUrl?.toString() ?? '';
    const isNext = /\/paymentCenter|^\/app\/manage\/?$/.test(next);
    return !isNext || pane.canLeave();
  };
}

/** The tab for disputed and failed monthly payments, with their number. */
function disputesTab(): Pick<PaymentCentreTab, 'labelKey' | 'badgeCount' | 'isShown'> {
  const { rights, rightsChanges } = inject(RightsService);
  const autoPay = inject(AutoPayService);
  const summary = toSignal(
    rightsChanges.pipe(
      map(({ canManagePayments }) => canManagePayments),
      distinctUntilChanged(),
      switchMap((isTold) => (isTold ? autoPay.getAutoPayDisputesFailedSummary() : of(undefined))),
    ),
  );
  return {
    labelKey: () => {
      const { hasFailed = false, hasDisputed = false } = summary() ?? {};
      if (!hasFailed) return 'autoPay.disputes.tabs.disputes';
      return `autoPay.disputes.tabs.${hasDisputed ? 'both' : 'failed'}`;
    },
    badgeCount: () => summary()?.count ?? 0,
    isShown: () => rights().canManagePayments,
  };
}
