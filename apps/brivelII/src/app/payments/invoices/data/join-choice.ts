import type { ContactLabel } from '@common/wire/contacts';
import type { ProductDisplayOptions } from '@common/wire/payments/products';

/** The rules for choosing the teams that a buyer joins. */
export interface TeamChoiceRule {
  selectMultiple: boolean;
  /** Whether the buyer also joins the group above each team. */
  joinParentGroup: boolean;
  /** The smallest and largest number of teams. 0 means no limit. */
  minJoinTeams: number;
  maxJoinTeams: number;
}

/** The rule of a product. Buyers never have to choose more teams than there still are. */
export function teamChoiceRule(
  displayOptions: ProductDisplayOptions | null | undefined,
  left = Number.POSITIVE_INFINITY,
): TeamChoiceRule {
  const { selectMultiple = false, joinParentGroup = false, ...limits } = displayOptions?.joinOnPurchase ?? {};
  const { minJoinTeams = 0, maxJoinTeams = 0 } = selectMultiple ? limits : {};
  return {
    selectMultiple,
    joinParentGroup,
    minJoinTeams: Math.min(minJoinTeams, left),
    maxJoinTeams: Math.min(maxJoinTeams, left),
  };
}

export function isAllowedTeamCount(count: number, { minJoinTeams, maxJoinTeams }: TeamChoiceRule): boolean {
  return count > 0 && count >= minJoinTeams && (maxJoinTeams < 1 || count <= maxJoinTeams);
}

/** The ids of the selected teams and, if the rule says so, of the groups above them. */
export function joinedTeamIds(
  chosen: readonly Pick<ContactLabel, 'contactLabelId' | 'parentContactLabelId'>[],
  { joinParentGroup }: TeamChoiceRule,
): number[] {
  const ids = chosen.flatMap(({ contactLabelId, parentContactLabelId: above }) =>
    joinParentGroup && above > 0 ? [contactLabelId, above] : [contactLabelId],
  );
  return [...new Set(ids)];
}
