// A lint rule: import Ionic's components from their own files, such as '@ionic/angular/ion-button'. An import from
// '@ionic/angular' would make the first page load the components of all pages.
import { readFileSync } from 'node:fs';

const index = '@ionic/angular';
const { exports } = JSON.parse(readFileSync(`node_modules/${index}/package.json`, 'utf8'));
const entries = { provideIonicAngular: 'provide', IonRouterLinkWithHref: 'ion-router-link' };

export default {
  meta: { fixable: 'code' },
  create: (context) => ({
    ImportDeclaration(node) {
      if (node.source.value !== index || node.importKind === 'type') return;
      const run = node.specifiers.filter(({ importKind }) => importKind !== 'type');
      if (!run.length) return;
      const types = node.specifiers.filter((specifier) => !run.includes(specifier));
      const text = (specifier) => context.sourceCode.getText(specifier);
      const lines = run.map((name) => `import { ${text(name)} } from '${entryOf(name.imported.name)}';`);
      if (types.length) {
        const names = types.map((type) => text(type).replace(/^type /, ''));
        lines.unshift(`import type { ${names.join(', ')} } from '${index}';`);
      }
      context.report({
        node,
        message: `Import ${run[0].imported.name} from ${entryOf(run[0].imported.name)}.`,
        fix: (fixer) => fixer.replaceText(node, lines.join('\n')),
      });
    },
  }),
};

export function entryOf(name) {
  const entry = entries[name] ?? name.replace(/(?<=[a-z])(?=[A-Z])/g, '-').toLowerCase();
  // Names without a file of their own are functions, which are in Ionic's core.
  return exports[`./${entry}`] ? `${index}/${entry}` : '@ionic/core/components';
}
