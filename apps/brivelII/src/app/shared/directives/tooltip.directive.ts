import { DestroyRef, Directive, ElementRef, inject, input } from '@angular/core';

const space = 8;

/** Shows a short text when people point at an element or reach it with the keyboard. */
@Directive({
  selector: '[tooltip]',
  host: {
    '(mouseenter)': 'show()',
    '(focusin)': 'show()',
    '(mouseleave)': 'hide()',
    '(focusout)': 'hide()',
    '(keydown.escape)': 'hide()',
    '(click)': 'hide()',
  },
})
export class TooltipDirective {
  private readonly host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  readonly tooltip = input.required<string>();

  private box?: HTMLElement;

  constructor() {
    inject(DestroyRef).onDestroy(() => this.hide());
  }

  protected show(): void {
    if (this.box || !this.tooltip() || this.host.classList.contains('noToolTip')) return;

    const box = document.createElement('div');
    box.className = 'tooltip';
    box.role = 'tooltip';
    box.textContent = this.tooltip();
    document.body.append(box);

    const place = this.host.getBoundingClientRect();
    const above = place.top - box.offsetHeight - space;
    const middle = place.left + place.width / 2 - box.offsetWidth / 2;
    const furthest = innerWidth - box.offsetWidth - space;
    box.style.top = `${above > space ? above : place.bottom + space}px`;
    box.style.left = `${Math.max(space, Math.min(middle, furthest))}px`;
    this.box = box;
  }

  protected hide(): void {
    this.box?.remove();
    this.box = undefined;
  }
}
