/** A page of the payment centre, in the order of its tabs. */
export interface CentrePage {
  /** The last part of its address. */
  path: string;
  /** Key of its name. */
  label: string;
  /** What waits there. */
  count?: () => number;
}

export const centrePages = (): CentrePage[] => [
  { path: 'memberships', label: 'paymentCentre.memberships' },
  { path: 'matchFees', label: 'paymentCentre.fees' },
  { path: 'reports', label: 'paymentCentre.reports' },
];
