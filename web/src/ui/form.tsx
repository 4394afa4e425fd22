// Buttons and labelled fields.

import {
  useId,
  type ButtonHTMLAttributes,
  type InputHTMLAttributes,
  type ReactNode,
  type SelectHTMLAttributes,
  type TextareaHTMLAttributes,
} from "react";

type ButtonProps = ButtonHTMLAttributes<HTMLButtonElement> & {
  look?: "primary" | "danger" | "plain" | "plain danger";
};

export function Button({ look, className = "", ...rest }: ButtonProps) {
  return <button type="button" className={`button ${look ?? ""} ${className}`} {...rest} />;
}

interface Labels {
  label: string;
  hint?: ReactNode;
  /** What is wrong with the value. */
  problem?: string | undefined;
}

function Labelled(props: Labels & { id: string; children: ReactNode }) {
  return (
    <div className="field">
      <label htmlFor={props.id}>{props.label}</label>
      {props.children}
      {props.hint && (
        <span className="weak small" id={`${props.id}-hint`}>
          {props.hint}
        </span>
      )}
      {props.problem && (
        <span className="problem" id={`${props.id}-problem`} role="alert">
          {props.problem}
        </span>
      )}
    </div>
  );
}

function described(id: string, { hint, problem }: Labels) {
  const by = [hint && `${id}-hint`, problem && `${id}-problem`].filter(Boolean).join(" ");
  return { id, "aria-describedby": by || undefined, "aria-invalid": problem ? true : undefined };
}

export function TextField(
  props: Labels &
    Omit<InputHTMLAttributes<HTMLInputElement>, "onChange"> & {
      onChange: (value: string) => void;
    },
) {
  const id = useId();
  const { label, hint, problem, onChange, ...rest } = props;
  return (
    <Labelled {...{ id, label, hint, problem }}>
      <input
        {...described(id, props)}
        autoComplete="off"
        spellCheck={false}
        {...rest}
        onChange={(event) => onChange(event.target.value)}
      />
    </Labelled>
  );
}

export function TextArea(
  props: Labels &
    Omit<TextareaHTMLAttributes<HTMLTextAreaElement>, "onChange"> & {
      onChange: (value: string) => void;
    },
) {
  const id = useId();
  const { label, hint, problem, onChange, ...rest } = props;
  return (
    <Labelled {...{ id, label, hint, problem }}>
      <textarea
        {...described(id, props)}
        className="mono"
        spellCheck={false}
        {...rest}
        onChange={(event) => onChange(event.target.value)}
      />
    </Labelled>
  );
}

export type Option = string | { value: string; label: string };

export function Select(
  props: Labels &
    Omit<SelectHTMLAttributes<HTMLSelectElement>, "onChange"> & {
      options: readonly Option[];
      onChange: (value: string) => void;
    },
) {
  const id = useId();
  const { label, hint, problem, options, onChange, ...rest } = props;
  return (
    <Labelled {...{ id, label, hint, problem }}>
      <select
        {...described(id, props)}
        {...rest}
        onChange={(event) => onChange(event.target.value)}
      >
        {options.map((option) => {
          const { value, label } =
            typeof option === "string" ? { value: option, label: option } : option;
          return (
            <option key={value} value={value}>
              {label}
            </option>
          );
        })}
      </select>
    </Labelled>
  );
}

export function Checkbox(props: {
  label: ReactNode;
  checked: boolean;
  disabled?: boolean;
  onChange: (checked: boolean) => void;
}) {
  return (
    <label className="check">
      <input
        type="checkbox"
        checked={props.checked}
        disabled={props.disabled}
        onChange={(event) => props.onChange(event.target.checked)}
      />
      {props.label}
    </label>
  );
}

/** A choice between a few things that are all visible. */
export function Segments<T extends string>(props: {
  label: string;
  value: T;
  options: readonly { value: T; label: string }[];
  onChange: (value: T) => void;
}) {
  const name = useId();
  return (
    <fieldset className="segments">
      <legend className="visually-hidden">{props.label}</legend>
      {props.options.map(({ value, label }) => (
        <label key={value}>
          <input
            type="radio"
            className="visually-hidden"
            name={name}
            checked={value === props.value}
            onChange={() => props.onChange(value)}
          />
          {label}
        </label>
      ))}
    </fieldset>
  );
}
