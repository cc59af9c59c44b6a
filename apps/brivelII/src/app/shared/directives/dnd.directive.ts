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
    '[class.fileover]': 'over()',
    '(dragover)': 'drag($event, true)',
    '(dragleave)': 'drag($event, false)',
    '(drop)': 'drop($event)',
    '(click)': 'clicked.emit($event)',
  },
})
export class DndDirective {
  /** Emits the dropped files. Anything else, such as a link, is ignored. */
  readonly fileDropped = output<FileList>();
  readonly clicked = output<MouseEvent>();

  protected readonly over = signal(false);

  constructor() {
    const { classList } = document.documentElement;
    classList.add('dndInPlay');
    inject(DestroyRef).onDestroy(() => classList.remove('dndInPlay'));
  }

  protected drag(event: DragEvent, isOver: boolean): void {
    event.preventDefault();
    event.stopPropagation();
    this.over.set(isOver);
  }

  protected drop(event: DragEvent): void {
    this.drag(event, false);
    const files = event.dataTransfer?.files;
    if (files?.length) {
      this.fileDropped.emit(files);
    }
  }
}
