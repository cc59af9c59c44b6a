/**
 * Ignores files that are dropped outside a file field. Otherwise the browser would open them in place of the app, and
 * unsaved text would be lost.
 */
function ignoreDroppedFile(event: DragEvent): void {
  const { target, dataTransfer } = event;
  const isWelcome = event.defaultPrevented || (target instanceof HTMLInputElement && target.type === 'file');
  if (isWelcome || !dataTransfer?.types.includes('Files')) return;
  event.preventDefault();
  dataTransfer.dropEffect = 'none';
}

document.addEventListener('dragover', ignoreDroppedFile);
document.addEventListener('drop', ignoreDroppedFile);
