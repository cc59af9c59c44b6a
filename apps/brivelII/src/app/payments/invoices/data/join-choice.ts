import type { ContactLabel } from '@common/wire/contacts';
import type { ProductDisplayOptions } from '@common/wire/payments/products';

/** The rules for choosing the teams that a buyer joins. */
export interface TeamChoiceRule {
  selectMultiple: boolean;
  /** Whether the buyer also joins the group above each team. */
  joinParentGroup: boolean;
  /** The smallest number of teams. 0 means no limit. */
  minJoinTeams: number;
  /** The largest number of teams. 0 means no limit. */
  maxJoinTeams: number;
}

/** The rule of a product. Buyers never have to choose more teams than there still are. */
export function teamChoiceRule(
  displayOptions: ProductDisplayOptions | null | undefined,
  availableTeamCount = Number.POSITIVE_INFINITY,
): TeamChoiceRule {
  const {
    selectMultiple = false,
    joinParentGroup = false,
    minJoinTeams = 0,
    maxJoinTeams = 0,
  } = displayOptions?.joinOnPurchase ?? {};
  return {
    selectMultiple,
    joinParentGroup,
    minJoinTeams: selectMultiple ? Math.min(minJoinTeams, availableTeamCount) : 0,
    maxJoinTeams: selectMultiple ? Math.min(maxJoinTeams, availableTeamCount) : 0,
  };
}

export function isAllowedTeamCount(count: number, { minJoinTeams, maxJoinTeams }: TeamChoiceRule): boolean {
  const isUnlimited = maxJoinTeams < 1;
  return count > 0 && count >= minJoinTeams && (isUnlimited || count <= maxJoinTeams);
}

/** The ids of the selected teams and, if the rule says so, of the groups above them. */
export function joinedTeamIds(
  selectedTeams: readonly Pick<ContactLabel, 'contactLabelId' | 'parentContactLabelId'>[],
  { joinParentGroup }: TeamChoiceRule,
): number[] {
  const ids = selectedTeams.flatMap((team) => {
    const hasParentGroup = team.parentContactLabelId > 0;
    return joinParentGroup && hasParentGroup
      ? [team.contactLabelId, team.parentContactLabelId]
      : [team.contactLabelId];
  });
  return [...new Set(ids)];
}
