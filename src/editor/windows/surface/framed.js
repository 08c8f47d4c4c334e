// A text for some people may be rows of a table or points of a list. It is shown in a bare one, and nobody writes beside that: it
// would be no row any more, and leave the table of its message.
(editor => {
  const frame = () => {
    const {children, firstElementChild: first} = document.body;
    return children.length === 1 && /^(table|ul)$/.test(first.localName) && !first.attributes.length ? first : null;
  };
  editor.isPart = true;
  // True when there is one: the caret is in it then.
  editor.stayInFrame = () => {
    const around = frame(), selection = document.getSelection(), last = [...around?.querySelectorAll('td,th,li') || []].at(-1);
    if (!last) return false;
    if (around === selection.focusNode || !around.contains(selection.focusNode)) selection.selectAllChildren(last), selection.collapseToEnd();
    return true;
  };
})(globalThis.editor ||= {});
