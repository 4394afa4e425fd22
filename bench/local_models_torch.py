"""The model of local_models.cc in PyTorch, without the tokenizer."""

import sys
import time

import torch

torch.set_num_threads(int(sys.argv[1]))
layer = torch.nn.TransformerEncoderLayer(384, 12, 1536, dropout=0, activation="gelu",
                                         batch_first=True)
model = torch.nn.TransformerEncoder(layer, 6).eval()
with torch.inference_mode():
    for name, texts, tokens in ("query", 1, 12), ("batch", 64, 32):
        states = torch.randn(texts, tokens, 384)
        times = []
        end = time.monotonic() + 2
        while time.monotonic() < end:
            start = time.monotonic()
            model(states)
            times.append(time.monotonic() - start)
        print(f"torch {name:<12}{min(times) * 1e3:9.2f} ms")
