// A lint rule: import Ionic's components from their own files, such as '@ionic/angular/ion-button'. An import from
// '@ionic/angular' would make the first page load the components of all pages.
import { readFileSync } from 'node:fs';

const ionicPackage = '@ionic/angular';
const packageInfo = JSON.parse(readFileSync(`node_modules/${ionicPackage}/package.json`, 'utf8'));
/** Names whose file has another name. */
const unusualFiles = { provideIonicAngular: 'provide', IonRouterLinkWithHref: 'ion-router-link' };

export default {
  meta: { fixable: 'code' },
  create: (context) => ({
    ImportDeclaration(node) {
      const isTypeImport = node.importKind === 'type';
      if (node.source.value !== ionicPackage || isTypeImport) return;

      const values = node.specifiers.filter(({ importKind }) => importKind !== 'type');
      const types = node.specifiers.filter(({ importKind }) => importKind === 'type');
      if (!values.length) return;

      const textOf = (specifier) => context.sourceCode.getText(specifier);
      const imports = values.map(
        (value) => `import { ${textOf(value)} } from '${entryOf(value.imported.name)}';`,
      );
      if (types.length) {
        const typeNames = types.map((type) => textOf(type).replace(/^type /, ''));
        imports.unshift(`import type { ${typeNames.join(', ')} } from '${ionicPackage}';`);
      }
      const [{ imported: firstImport }] = values;
      context.report({
        node,
        message: `Import ${firstImport.name} from ${entryOf(firstImport.name)}.`,
        fix: (fixer) => fixer.replaceText(node, imports.join('\n')),
      });
    },
  }),
};

/** Returns the path from which to import a name: "IonButton" comes from '@ionic/angular/ion-button'. */
export function entryOf(name) {
  const kebabCaseName = name.replace(/(?<=[a-z])(?=[A-Z])/g, '-').toLowerCase();
  const file = unusualFiles[name] ?? kebabCaseName;
  const hasOwnFile = !!packageInfo.exports[`./${file}`];
  // Names without a file of their own are functions, which are in Ionic's core.
  return hasOwnFile ? `${ionicPackage}/${file}` : '@ionic/core/components';
}
