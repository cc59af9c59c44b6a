/**
 * Ignores files that are dropped outside a file field. Otherwise the browser would open them in place of the app, and
 * unsaved text would be lost.
 */
function ignoreDroppedFile(event: DragEvent): void {
  const { target, dataTransfer } = event;
  const isOverFileField = target instanceof HTMLInputElement && target.type === 'file';
  const isAccepted = event.defaultPrevented || isOverFileField;
  if (isAccepted || !dataTransfer?.types.includes('Files')) return;

  event.preventDefault();
  dataTransfer.dropEffect = 'none';
}

document.addEventListener('dragover', ignoreDroppedFile);
document.addEventListener('drop', ignoreDroppedFile);
