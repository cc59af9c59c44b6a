import type { ContactLabel } from '@common/wire/contacts';
import type { ProductDisplayOptions } from '@common/wire/payments/products';

/** How a buyer chooses among the teams that a product lets them join. */
export interface JoinRule {
  selectMultiple: boolean;
  /** Who joins a team joins what is above it, too. */
  joinParentGroup: boolean;
  /** 0 for no limit, as the next. */
  minJoinTeams: number;
  maxJoinTeams: number;
}

/** Nobody has to choose more teams than are left of those that the club had in mind. */
export function joinRule(
  displayOptions: ProductDisplayOptions | null | undefined,
  left = Number.POSITIVE_INFINITY,
): JoinRule {
  const { selectMultiple = false, joinParentGroup = false, ...limits } = displayOptions?.joinOnPurchase ?? {};
  const { minJoinTeams = 0, maxJoinTeams = 0 } = selectMultiple ? limits : {};
  return {
    selectMultiple,
    joinParentGroup,
    minJoinTeams: Math.min(minJoinTeams, left),
    maxJoinTeams: Math.min(maxJoinTeams, left),
  };
}

export function keepsRule(count: number, { minJoinTeams, maxJoinTeams }: JoinRule): boolean {
  return count > 0 && count >= minJoinTeams && (maxJoinTeams < 1 || count <= maxJoinTeams);
}

/** The chosen ones, and what is above them where that is joined as well. */
export function joinedIds(
  chosen: readonly Pick<ContactLabel, 'contactLabelId' | 'parentContactLabelId'>[],
  { joinParentGroup }: JoinRule,
): number[] {
  const ids = chosen.flatMap(({ contactLabelId, parentContactLabelId: above }) =>
    joinParentGroup && above > 0 ? [contactLabelId, above] : [contactLabelId],
  );
  return [...new Set(ids)];
}
