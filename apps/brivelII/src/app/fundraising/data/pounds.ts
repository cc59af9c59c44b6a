import { USUAL_TARGET } from '@common/leaderboard';

const full = new Intl.NumberFormat('en-US', { minimumFractionDigits: 2, maximumFractionDigits: 3 });
const short = new Intl.NumberFormat('en-US', { maximumFractionDigits: 2 });

/** "£1,234.50", or with `isShort` no more than it needs: "£2.5". The rewards are paid in pounds everywhere. */
export function pounds(amount: number, isShort = false): string {
  return `£${(isShort ? short : full).format(amount)}`;
}

/** A club's target as it was entered: "£1000". */
export function targetText(target: number | undefined): string {
  return target ? `£${target}` : pounds(USUAL_TARGET);
}
