/**
 * Names the two groups that sponsors are divided into, and their order.
 */
export type SponsorGroup = 'headline' | 'secondary';

export const sponsorGroups: SponsorGroup[] = ['headline', 'secondary'];
