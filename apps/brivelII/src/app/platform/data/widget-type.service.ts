import { Service } from '@angular/core';

/**
 * Recognises whether the app runs as a widget in another website. Then the root element has a class with the widget's
 * type.
 */
@Service()
export class WidgetTypeService {
  /** The address with which the widget was opened, including its key. */
  address = '';

  /** The widget's type. So far, only "day-cal-brivel-widget" exists. */
  getWidgetType(): string | undefined {
    const classes = [...document.documentElement.classList];
    const type = classes.filter((name) => name.endsWith('brivel-widget')).pop();
    if (type) {
      console.log(`%c🤖 widgetType ${type}`, 'font-weight: bold');
    }
    return type;
  }
}
