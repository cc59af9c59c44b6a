/** Whether an element is displayed. Older phones don't support `checkVisibility()`. */
export const isElementVisible = (element?: Element | null): boolean => !!element?.getClientRects().length;
