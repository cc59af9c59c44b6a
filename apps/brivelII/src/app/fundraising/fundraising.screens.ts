import type { Modal } from '@app/shared/modal.service';

// What other areas may open here.

/** What a member's shopping raises for the club. `fromActivate` comes from a link that invites to begin. */
export const rewards = undefined as Modal<{ fromActivate: boolean }, void> | undefined;
