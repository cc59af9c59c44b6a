import { Injectable } from '@angular/core';

/** Recognises that the app runs as a widget in another site's page, which then names it on the root element. */
@Injectable({ providedIn: 'root' })
export class WidgetTypeService {
  /** Where the widget began, with its key. */
  address = '';

  /** "day-cal-brivel-widget" is the only one so far. */
  getWidgetType(): string | undefined {
    const classes = [...document.documentElement.classList];
    const type = classes.filter((name) => name.endsWith('brivel-widget')).pop();
    if (type) {
      console.log(`%c🤖 widgetType ${type}`, 'font-weight: bold');
    }
    return type;
  }
}
