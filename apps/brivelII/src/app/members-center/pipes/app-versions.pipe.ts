import { Pipe, type PipeTransform } from '@angular/core';
import { formatAppVersions } from '../data/app-versions';

/**
 * Shows the versions of the app on a member's phones, such as "iOS: 3.1.0, Drd: 3.0.12". Without `plainText`, each
 * version has its own HTML element.
 */
@Pipe({ name: 'appVersions' })
export class AppVersionsPipe implements PipeTransform {
  transform(versions: Record<string, string> | undefined, plainText = false): string {
    return formatAppVersions(versions, plainText);
  }
}
