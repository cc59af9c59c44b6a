/** Hides the indicator for uploads in the corner of the screen, while a page shows their progress itself. */
export function hideUploadIndicator(): void {
  document.documentElement.classList.add('pendingOpen');
}

export function showUploadIndicator(): void {
  document.documentElement.classList.remove('pendingOpen');
}
