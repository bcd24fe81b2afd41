import { classNames } from '../kit/classNames.ts';
import { Button } from '../kit/controls/Button.tsx';

interface QuestionChipsProps {
  questions: readonly string[];
  disabled?: boolean;
  className?: string;
  onAsk(question: string): void;
}

/** Questions that are asked with one click. */
export const QuestionChips = ({ questions, disabled, className, onAsk }: QuestionChipsProps) => (
  <div className={classNames('flex min-w-0 gap-2', className)}>
    {questions.map((question) => (
      <Button
        key={question}
        variant="outline"
        size="sm"
        className="min-w-0 shrink rounded-full font-normal"
        title={question}
        disabled={disabled}
        onClick={() => onAsk(question)}
      >
        <span dir="auto" className="truncate">
          {question}
        </span>
      </Button>
    ))}
  </div>
);
