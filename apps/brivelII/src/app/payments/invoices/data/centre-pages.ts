import { inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { RightsService } from '@app/session/data/rights.service';
import { RightPaneService } from '@app/shared/data/right-pane.service';
import { distinctUntilChanged, map, of, switchMap } from 'rxjs';
import { AutoPayService } from '../../accounts/data/auto-pay.service';

/** A page of the payment centre, in the order of its tabs. */
export interface CentrePage {
  /** The last part of its address. */
  path: string;
  /** Key of its name, which may depend on what waits there. */
  label: () => string;
  /** What waits there. */
  count?: () => number;
  /** Some is only for who keeps the books of the whole club. */
  isShown?: () => boolean;
}

/** Call it where services can be injected. */
export const centrePages = (): CentrePage[] => [
  { path: 'memberships', label: () => 'paymentCentre.memberships' },
  { path: 'matchFees', label: () => 'paymentCentre.fees' },
  { path: 'reports', label: () => 'paymentCentre.reports' },
  { path: 'autoPayDisputes', ...disputes() },
];

/**
 * For a table with a page beside it, which another table takes the place of, or the first page of the administration. In
 * other parts of the app both are kept.
 */
export function asksBeforeNextTable(): () => Promise<boolean> {
  const [pane, router] = [inject(RightPaneService), inject(Router)];
  return async () => {
    const next = router.currentNavigation()?.finalUrl?.toString() ?? '';
    const isNext = /\/paymentCenter|^\/app\/manage\/?$/.test(next);
    return !isNext || pane.canLeave();
  };
}

/** Monthly payments that members object to, or that failed. */
function disputes(): Pick<CentrePage, 'label' | 'count' | 'isShown'> {
  const { rights, changes } = inject(RightsService);
  const autoPay = inject(AutoPayService);
  const summary = toSignal(
    changes.pipe(
      map(({ canManagePayments }) => canManagePayments),
      distinctUntilChanged(),
      switchMap((isTold) => (isTold ? autoPay.getAutoPayDisputesFailedSummary() : of(undefined))),
    ),
  );
  return {
    label: () => {
      const { hasFailed = false, hasDisputed = false } = summary() ?? {};
      if (!hasFailed) return 'autoPay.disputes.tabs.disputes';
      return `autoPay.disputes.tabs.${hasDisputed ? 'both' : 'failed'}`;
    },
    count: () => summary()?.count ?? 0,
    isShown: () => rights().canManagePayments,
  };
}
