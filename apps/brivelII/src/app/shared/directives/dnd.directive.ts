/*
 * Turns an element into a drop target: dragging over it sets a signal that drives the `fileover`
 * class, and a drop clears the signal and emits the files, if any.
 */
import { DestroyRef, Directive, inject, output, signal } from '@angular/core';

/**
 * Lets people drop files on an element:
 *
 *     <div appDnd (fileDropped)="add($event)" (clicked)="field.click()">
 */
@Directive({
  selector: '[appDnd]',
  host: {
    class: 'dropReady',
    '[class.fileover]': 'isDraggedOver()',
    '(dragover)': 'setDraggedOver($event, true)',
    '(dragleave)': 'setDraggedOver($event, false)',
    '(drop)': 'emitDroppedFiles($event)',
    '(click)': 'clicked.emit($event)',
  },
})
export class DndDirective {
  /** Emits the dropped files. Anything else, such as a link, is ignored. */
  readonly fileDropped = output<FileList>();
  readonly clicked = output<MouseEvent>();

  protected readonly isDraggedOver = signal(false);

  constructor() {
    const { classList } = document.documentElement;
    classList.add('dndInPlay');
    inject(DestroyRef).onDestroy(() => classList.remove('dndInPlay'));
  }

  protected setDraggedOver(event: DragEvent, isOver: boolean): void {
    // Without this, the browser would refuse the drop during `dragover`, and would handle a
    // dropped file itself.
    event.preventDefault();
    event.stopPropagation();
    this.isDraggedOver.set(isOver);
  }

  protected emitDroppedFiles(event: DragEvent): void {
    // A drop isn't followed by `dragleave`, so the highlight has to be cleared here.
    this.setDraggedOver(event, false);
    const files = event.dataTransfer?.files;
    if (files?.length) {
      this.fileDropped.emit(files);
    }
  }
}
