// A lint rule: only a door makes a record of what a request named. Elsewhere nothing turns such an id into a number or a
// text, which would open any record, nobody looks for it among all that the server keeps, and what was opened to be seen stays
// as it is.
const loose = ['Number', 'String', 'parseInt', 'parseFloat', 'BigInt'];
const looks = ['find', 'findIndex', 'findLast', 'filter', 'some', 'every', 'flatMap', 'map', 'forEach'];

export default {
  create(context) {
    const { sourceCode } = context;
    const services = sourceCode.parserServices;
    const checker = services.program.getTypeChecker();

    const isNamed = (node) => names(services.getTypeAtLocation(node));
    const names = (type) =>
      type.isUnionOrIntersection()
        ? type.types.some(names)
        : type.symbol?.name === 'Named' ||
          (checker.isArrayType(type) && checker.getTypeArguments(type).some(names));
    const check = (node, value) => {
      if (isNamed(value))
        context.report({ node, message: 'Only a door makes a number of an id in a request.' });
    };

    const isSeen = (node) => services.getTypeAtLocation(node).aliasSymbol?.name === 'Readonly';

    /** What a constant stands for. */
    const meant = (node) => {
      if (node.type !== 'Identifier') return node;
      let scope = sourceCode.getScope(node);
      while (scope && !scope.set.has(node.name)) scope = scope.upper;
      const [definition] = scope?.set.get(node.name)?.defs ?? [];
      const { id, init } = definition?.type === 'Variable' ? definition.node : {};
      return id?.type === 'Identifier' && init ? init : node;
    };
    /** Everything that a map has, before anybody narrowed it. */
    const isAll = (node) => {
      const { type, elements, callee, object } = meant(node);
      if (type === 'ArrayExpression')
        return elements.some((one) => one?.type === 'SpreadElement' && isOfMap(one.argument));
      return (
        type === 'CallExpression' && callee.object?.name === 'Array' && isOfMap(meant(node).arguments[0])
      );
    };
    const isOfMap = (node) => /^Map(Iterator)?$/.test(services.getTypeAtLocation(node).symbol?.name);

    /** Whether it picks what a request named. */
    const picks = (node, seen = new Set()) => {
      if (seen.has(node)) return false;
      seen.add(node);
      if (node.type === 'Identifier') {
        if (['isIt', 'anyOf'].includes(node.name)) return true;
        const made = meant(node);
        const isPredicate =
          made.type === 'ArrowFunctionExpression' ||
          (made.type === 'CallExpression' && made.callee.name === 'anyOf');
        return made !== node && isPredicate && picks(made, seen);
      }
      return sourceCode.visitorKeys[node.type].some((key) =>
        [node[key]].flat().some((child) => child && picks(child, seen)),
      );
    };

    return {
      UnaryExpression: (node) => ['+', '-', '~'].includes(node.operator) && check(node, node.argument),
      TemplateLiteral: (node) => node.expressions.forEach((one) => check(one, one)),
      BinaryExpression: (node) =>
        node.operator === '+' && [node.left, node.right].forEach((one) => check(one, one)),
      TSAsExpression: (node) => !isNamed(node) && check(node, node.expression),
      CallExpression(node) {
        const { callee, arguments: given } = node;
        if (loose.includes(callee.name) || callee.object?.name === 'JSON')
          given.forEach((one) => check(node, one));
        if (callee.type !== 'MemberExpression') return;
        const { object, property } = callee;
        if (object.name === 'Object' && property.name === 'assign' && isSeen(given[0])) {
          context.report({ node, message: 'This was opened to be seen. Name the right to change it.' });
        }
        const isText = ['toString', 'valueOf', 'join'].includes(property.name);
        if (isText || given.some(({ name }) => loose.includes(name))) check(node, object);
        if (looks.includes(property.name) && isAll(object) && given.some((one) => picks(one))) {
          const message =
            'Narrow this to what the person may see before you look for what they named, or use a door.';
          context.report({ node: property, message });
        }
      },
    };
  },
};
