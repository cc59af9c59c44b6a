/** Whether an element has a place on the page. Phones of some years ago don't know `checkVisibility()`. */
export const isElementVisible = (element?: Element | null): boolean => !!element?.getClientRects().length;
