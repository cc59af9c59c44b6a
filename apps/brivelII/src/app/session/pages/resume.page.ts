import { Component } from '@angular/core';

/**
 * An empty page that opens for a moment, so that the tabs are created again. The code that opens it also opens home.
 */
@Component({ selector: 'app-resume', template: '' })
export class ResumePage {}
