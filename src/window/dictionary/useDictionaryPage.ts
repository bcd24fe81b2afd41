import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { messageOf } from '../../shared/messageOf.ts';
import { type DictionaryImportPlan, planDictionaryImport } from '../../shared/storage/dictionaryImport.ts';
import { bridge } from '../bridge/index.ts';
import { getAgentName, getSettings, useSettingsStore } from '../settings/index.ts';
import { getDictionaryHintWords } from '../text/snippets.ts';
import { useToast, useUndoToast } from '../ui/kit/toasts/index.ts';
import { IMPORT_REASON_KEYS, ownWords, planWordEdit } from './dictionaryWords.ts';

function useDictionaryImport(dictionary: readonly string[]) {
  const { t } = useTranslation();
  const { toast } = useToast();
  const [isOpen, setOpen] = useState(false);
  const [text, setText] = useState('');
  const plan = useMemo(() => planDictionaryImport(text, dictionary), [text, dictionary]);
  const close = () => {
    setText('');
    setOpen(false);
  };
  return {
    isOpen,
    text,
    plan,
    setText,
    open: () => setOpen(true),
    close,
    async chooseFile(): Promise<void> {
      const { text: words, messageKey } = await bridge.pickWordList();
      if (words !== undefined) setText(words);
      if (messageKey) toast({ title: t(messageKey), variant: 'destructive' });
    },
    run(): void {
      getSettings().updateCustomDictionary({ add: plan.terms });
      toast({ title: t('dictionary.imported', { count: plan.terms.length }) });
      close();
    },
  };
}

export type DictionaryPage = ReturnType<typeof useDictionaryPage>;

export function useDictionaryPage() {
  const { t } = useTranslation();
  const { toast } = useToast();
  const offerUndo = useUndoToast();
  const customDictionary = useSettingsStore((settings) => settings.customDictionary);
  const snippets = useSettingsStore((settings) => settings.snippets);
  const agentName = getAgentName();
  const words = useMemo(() => ownWords(customDictionary, agentName), [customDictionary, agentName]);
  const hintLength = useMemo(
    () => getDictionaryHintWords({ customDictionary, snippets }).join(', ').length,
    [customDictionary, snippets],
  );
  const [typed, setTyped] = useState('');

  /** Answers whether anything was added. */
  function apply({ terms, invalid: [refused] }: DictionaryImportPlan, remove: string[] = []): boolean {
    if (terms.length > 0) getSettings().updateCustomDictionary({ add: terms, remove });
    else if (refused) {
      const secondaryDescription = t(IMPORT_REASON_KEYS[refused.reason]);
      toast({ title: t('dictionary.importNothingValid'), secondaryDescription, variant: 'destructive' });
    }
    return terms.length > 0;
  }

  return {
    agentName,
    words,
    hintLength,
    /** What is typed to be added also narrows the list. */
    typed,
    setTyped,
    importing: useDictionaryImport(customDictionary),
    add: () => apply(planDictionaryImport(typed, customDictionary)) && setTyped(''),
    edit: (word: string, edited: string) => apply(planWordEdit(customDictionary, word, edited), [word]),
    remove(remove: readonly string[]): void {
      getSettings().updateCustomDictionary({ remove });
      const [word] = remove;
      // Before all of them go, the user is asked
      if (remove.length === 1)
        offerUndo(t('common.removed', { name: word }), () =>
          getSettings().updateCustomDictionary({ add: remove }),
        );
    },
    async exportWords(): Promise<void> {
      const { error } = await bridge
        .exportDictionary(words)
        .catch((failure) => ({ error: messageOf(failure) }));
      if (error) toast({ title: t('dictionary.exportFailed'), description: error, variant: 'destructive' });
    },
  };
}
