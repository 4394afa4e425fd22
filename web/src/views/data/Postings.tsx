import type { InspectPostingsResponse, PostingListEntry } from "@schema/admin_inspect_pb";
import { inspect } from "../../client/clients";
import { useAction } from "../../client/live";
import { useKept } from "../../client/store";
import { count, ratio, uuid } from "../../ui/format";
import { Button, Select, TextField } from "../../ui/form";
import { Card, Empty, Id, Problem } from "../../ui/parts";
import { Table } from "../../ui/table";

const FIELDS: Record<string, string> = {
  episode_content: "turns",
  node_name_and_summary: "entities",
  community_name: "communities",
  edge_name_and_fact: "facts",
  review_content: "reviews",
};

/** What the full-text index holds for some words. */
export function Postings() {
  const [term, setTerm] = useKept("data.term", "");
  const [field, setField] = useKept("data.field", "");
  const [found, setFound] = useKept<InspectPostingsResponse | undefined>("data.found", undefined);
  const looking = useAction(async () => setFound(await inspect.inspectPostings({ term, field })));
  return (
    <Card title="Full-text index">
      <form
        className="row end"
        onSubmit={(event) => {
          event.preventDefault();
          if (!looking.isRunning) void looking.run();
        }}
      >
        <TextField label="Words" value={term} placeholder="Lisbon" onChange={setTerm} />
        <Select
          label="In the texts of"
          value={field}
          options={[
            { value: "", label: "everything" },
            ...Object.entries(FIELDS).map(([value, label]) => ({ value, label })),
          ]}
          onChange={setField}
        />
        <Button type="submit" disabled={looking.isRunning}>
          Look up
        </Button>
      </form>
      <Problem error={looking.error} />
      {found && <Found found={found} />}
    </Card>
  );
}

function Found({ found: { input, tokenizedTerms, postings } }: { found: InspectPostingsResponse }) {
  if (tokenizedTerms.length === 0) {
    return (
      <Empty title={`Nothing to look for in “${input}”`}>
        Punctuation and words such as “the” are not in the index.
      </Empty>
    );
  }
  return (
    <>
      <p className="weak">
        “<span>{input}</span>” is indexed as{" "}
        {tokenizedTerms.map((term, at) => (
          <span key={at}>
            {at > 0 && ", "}
            <code>{term}</code>
          </span>
        ))}
        .
      </p>
      {postings.length === 0 && (
        <Empty title="No text on this node has it">
          What was said is in the index once a model has read it.
        </Empty>
      )}
      {postings.map((list) => (
        <List key={`${list.fieldId} ${list.term}`} list={list} isOpen={postings.length === 1} />
      ))}
    </>
  );
}

function List({ list, isOpen }: { list: PostingListEntry; isOpen: boolean }) {
  const { docFrequency, corpusDocCount, corpusTotalLen } = list;
  const texts = FIELDS[list.fieldName] ?? list.fieldName;
  const average = Number(corpusTotalLen) / Number(corpusDocCount || 1n);
  return (
    <details open={isOpen}>
      <summary>
        <code>{list.term}</code> in {count(docFrequency)} of {count(corpusDocCount)} {texts}
      </summary>
      <div className="details-body">
        <Table
          label={`The ${texts} with ${list.term}`}
          rows={list.entries}
          rowKey={(posting) => uuid(posting.uuid)}
          sort="-Times"
          columns={[
            { label: "Id", show: (posting) => <Id length={36}>{uuid(posting.uuid)}</Id> },
            { label: "Times", value: (posting) => posting.termFreq, isNumber: true },
            {
              label: "Words in all",
              value: (posting) => posting.docLen,
              show: (posting) => (posting.docLen > 0 ? count(posting.docLen) : "not kept"),
              isNumber: true,
            },
            {
              label: "Number",
              value: (posting) => (posting.hasDocid ? posting.docid : -1),
              show: (posting) => (posting.hasDocid ? posting.docid : "none"),
              isNumber: true,
            },
          ]}
          foot={`All ${texts} have ${ratio(average)} words on average, without the most common ones.`}
        />
      </div>
    </details>
  );
}
