/** Without this, a file that is dropped beside its place opens instead of the app, and what was written is gone. */
function keepOut(event: DragEvent): void {
  const { target, dataTransfer } = event;
  const isWelcome = event.defaultPrevented || (target instanceof HTMLInputElement && target.type === 'file');
  if (isWelcome || !dataTransfer?.types.includes('Files')) return;
  event.preventDefault();
  dataTransfer.dropEffect = 'none';
}

document.addEventListener('dragover', keepOut);
document.addEventListener('drop', keepOut);
