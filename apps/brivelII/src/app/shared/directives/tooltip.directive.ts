import { DestroyRef, Directive, ElementRef, inject, input } from '@angular/core';

const MARGIN_PX = 8;

/** Shows a short text when people point at an element or reach it with the keyboard. */
@Directive({
  selector: '[tooltip]',
  host: {
    '(mouseenter)': 'showTooltip()',
    '(focusin)': 'showTooltip()',
    '(mouseleave)': 'hideTooltip()',
    '(focusout)': 'hideTooltip()',
    '(keydown.escape)': 'hideTooltip()',
    '(click)': 'hideTooltip()',
  },
})
export class TooltipDirective {
  private readonly host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  readonly tooltip = input.required<string>();

  private tooltipElement?: HTMLElement;

  constructor() {
    inject(DestroyRef).onDestroy(() => this.hideTooltip());
  }

  protected showTooltip(): void {
    if (this.tooltipElement || !this.tooltip() || this.host.classList.contains('noToolTip')) return;

    const box = document.createElement('div');
    box.className = 'tooltip';
    box.role = 'tooltip';
    box.textContent = this.tooltip();
    document.body.append(box);

    const place = this.host.getBoundingClientRect();
    const above = place.top - box.offsetHeight - MARGIN_PX;
    const middle = place.left + place.width / 2 - box.offsetWidth / 2;
    const furthest = innerWidth - box.offsetWidth - MARGIN_PX;
    box.style.top = `${above > MARGIN_PX ? above : place.bottom + MARGIN_PX}px`;
    box.style.left = `${Math.max(MARGIN_PX, Math.min(middle, furthest))}px`;
    this.tooltipElement = box;
  }

  protected hideTooltip(): void {
    this.tooltipElement?.remove();
    this.tooltipElement = undefined;
  }
}
