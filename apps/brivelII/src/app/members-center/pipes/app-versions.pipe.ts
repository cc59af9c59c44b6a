import { Pipe, type PipeTransform } from '@angular/core';
import { appVersions } from '../data/app-versions';

/** `brivelSettings.appVersions | appVersions: true`: "iOS: 3.1.0, Drd: 3.0.12", or each in an element of its own. */
@Pipe({ name: 'appVersions' })
export class AppVersionsPipe implements PipeTransform {
  transform(versions: Record<string, string> | undefined, plainText = false): string {
    return appVersions(versions, plainText);
  }
}
